// AI agents that may use chosen hosts.

export interface Agents {}

export interface AgentEvents {}
