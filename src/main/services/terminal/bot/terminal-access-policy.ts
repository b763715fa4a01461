export type AccessDecision =
  | { readonly allowed: true; readonly reason?: undefined }
  | { readonly allowed: false; readonly reason: string };

/** Lets in the owner and nobody else. */
export class TerminalAccessPolicy {
  readonly authorizedUserId: number | null;

  constructor(authorizedUserId: number | null) {
    this.authorizedUserId = authorizedUserId;
  }

  check(userId: number): AccessDecision {
    if (this.authorizedUserId === null) {
      return { allowed: false, reason: `No authorized user configured. Your user ID is ${userId}.` };
    }
    if (userId !== this.authorizedUserId) {
      return { allowed: false, reason: `Unauthorized. Your user ID is ${userId}.` };
    }
    return { allowed: true };
  }
}
