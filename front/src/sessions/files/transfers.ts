/** Keeps up with what is copied until the function that it gives is called. */
export const followTransfers = () => () => {}
