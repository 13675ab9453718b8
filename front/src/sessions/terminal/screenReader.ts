import { shared } from "../../ui/shared"

/** Whether terminals announce their output to screen readers. This makes them slower. */
export const { use: useScreenReader, set: setScreenReader } = shared("screen-reader", false)
