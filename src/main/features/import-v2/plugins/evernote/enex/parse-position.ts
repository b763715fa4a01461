/** Lines and columns count from 1, the offset from 0. */
export interface ParsePoint {
  readonly line: number;
  readonly column: number;
  readonly offset: number;
}

export interface ParsePosition {
  readonly start: ParsePoint;
  readonly end: ParsePoint;
}
