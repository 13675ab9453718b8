// OpenSSH's configuration, taken over and given back.

export interface OpenSsh {}
