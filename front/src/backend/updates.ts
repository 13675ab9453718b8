// New versions of vostel.

export interface Updates {}

export interface UpdateEvents {}
