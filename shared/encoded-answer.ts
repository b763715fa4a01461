/**
 * The whole answer to a page's request, encoded by another thread with the bridge's codec: this one passes it on and
 * need not walk what may be very much.
 */
export class EncodedAnswer {
  readonly json: Uint8Array;

  constructor(json: Uint8Array) {
    this.json = json;
  }
}
