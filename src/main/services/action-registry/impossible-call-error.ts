/** For `buildApprovalPayload`: whatever the user said, the action could not be done. So nobody is asked. */
export class ImpossibleCallError extends Error {
  override readonly name = "ImpossibleCallError";
}
