/** Keeps up with agents, and answers what the back end asks for them, until the function that it gives is called. */
export const followAgents = () => () => {}
