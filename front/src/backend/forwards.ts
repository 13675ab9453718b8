// Port forwards.

export interface Forwards {}

export interface ForwardEvents {}
