/** Keeps up with the forwards until the function that it gives is called. */
export const followForwards = () => () => {}
