/** Whatever the user said, the action could not be done. Where `buildApprovalPayload` throws it, nobody is asked. */
export class ImpossibleCallError extends Error {
  override readonly name = "ImpossibleCallError";
}
