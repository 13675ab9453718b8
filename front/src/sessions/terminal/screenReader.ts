import { shared } from "../../ui/shared"

/** Whether terminals say to screen readers what they print. It makes them slower. */
export const { use: useScreenReader, set: setScreenReader } = shared("screen-reader", false)
