/** The wanted state of a datastore is none that it can go back to. */
export class RewindError extends Error {
  override readonly name = "RewindError";
}

export class RewindUnsupportedError extends Error {
  override readonly name = "RewindUnsupportedError";
  readonly code = "REWIND_UNSUPPORTED";
  readonly exampleSourceUid: string;

  constructor(exampleSourceUid: string) {
    super(
      "rewind unsupported on datastores with non-unique block identities " +
        `(source_uid '${exampleSourceUid}' is shared by multiple live blocks; pending W3.3 _id-overlay remap)`,
    );
    this.exampleSourceUid = exampleSourceUid;
  }
}
