/** What a source hands out whole or not at all. */
export type SourcePart =
  /** One block with all that lies below it. */
  | { readonly uid: string }
  /** All roots whose `source_uid` begins so. */
  | { readonly rootsFrom: string };
