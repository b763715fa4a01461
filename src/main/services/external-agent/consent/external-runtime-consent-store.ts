import { type ConsentReceipt, type ConsentRequest, completeConsentRequest } from "./consent-receipt.ts";

export interface ConsentPersistence {
  load(): Promise<readonly ConsentReceipt[]>;
  save(receipts: readonly ConsentReceipt[]): Promise<void>;
}

/** What users have allowed to leave the application, and which programs outside they trust. */
export class ExternalRuntimeConsentStore {
  readonly #persistence: ConsentPersistence | undefined;
  readonly #receipts = new Map<string, ConsentReceipt>();
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(persistence?: ConsentPersistence) {
    this.#persistence = persistence;
  }

  async initialize(): Promise<void> {
    const receipts = (await this.#persistence?.load()) ?? [];
    for (const receipt of receipts) this.#receipts.set(identityOf(receipt), receipt);
  }

  /** Also grants anew what was revoked. */
  record(request: ConsentRequest): ConsentReceipt {
    const receipt = { ...request, grantedAt: Date.now() };
    this.#receipts.set(identityOf(request), receipt);
    return receipt;
  }

  recordAndPersist(request: ConsentRequest): Promise<ConsentReceipt> {
    return this.#changeAndPersist(request, () => this.record(request));
  }

  revoke(request: ConsentRequest): void {
    const key = identityOf(request);
    const receipt = this.#receipts.get(key);
    if (receipt) this.#receipts.set(key, { ...receipt, revokedAt: Date.now() });
  }

  async revokeAndPersist(request: ConsentRequest): Promise<void> {
    await this.#changeAndPersist(request, () => this.revoke(request));
  }

  hasActive(request: ConsentRequest): boolean {
    return this.findActive(request) !== undefined;
  }

  findActive(request: ConsentRequest): ConsentReceipt | undefined {
    return this.list().find((receipt) => covers(receipt, request));
  }

  /** With those that were revoked. */
  list(): ConsentReceipt[] {
    return [...this.#receipts.values()];
  }

  persist(): Promise<void> {
    return this.#inTurn(() => this.#save());
  }

  /** What could not be saved doesn't hold either. */
  #changeAndPersist<Result>(request: ConsentRequest, change: () => Result): Promise<Result> {
    return this.#inTurn(async () => {
      const key = identityOf(request);
      const before = this.#receipts.get(key);
      const result = change();
      try {
        await this.#save();
      } catch (error) {
        if (before) this.#receipts.set(key, before);
        else this.#receipts.delete(key);
        throw error;
      }
      return result;
    });
  }

  async #save(): Promise<void> {
    await this.#persistence?.save(this.list());
  }

  // Begun during a save that fails, a change would be taken back to what was never saved.
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastChange.then(work);
    this.#lastChange = result.catch(() => {});
    return result;
  }
}

/** A consent for the whole vault is the same one, whichever conversation it was given in. */
function identityOf(request: ConsentRequest): string {
  const { threadId, ...identity } = completeConsentRequest(request);
  return JSON.stringify([...Object.values(identity), ...(identity.scope === "thread" ? [threadId] : [])]);
}

function covers(receipt: ConsentReceipt, request: ConsentRequest): boolean {
  if (receipt.revokedAt !== undefined) return false;
  const { threadId: grantedThread, scope: grantedScope, ...granted } = completeConsentRequest(receipt);
  const { threadId, scope, ...asked } = completeConsentRequest(request);
  if (JSON.stringify(granted) !== JSON.stringify(asked)) return false;
  return grantedScope === "vault_provider" || (scope === "thread" && threadId === grantedThread);
}
