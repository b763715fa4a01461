import type { SchemeAnswer, SchemeRequest } from "../../../shell/api/scheme.ts";

export interface UriDispatch {
  /** What comes first in the address: "local" in `kestrune://local//home/me/a.png`. */
  readonly uriType: string;
  readonly urlWithoutScheme: string;
}

/** Answers the addresses of one type. */
export type UriHandler = (request: SchemeRequest, dispatch: UriDispatch) => Promise<SchemeAnswer>;
