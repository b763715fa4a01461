import { type ConsentReceipt, type ConsentRequest, completeConsentRequest } from "./consent-receipt.ts";

export interface ConsentPersistence {
  load(): Promise<readonly ConsentReceipt[]>;
  save(receipts: readonly ConsentReceipt[]): Promise<void>;
}

/** What users have allowed to leave the application, and which programs outside they trust. */
export class ExternalRuntimeConsentStore {
  readonly #persistence: ConsentPersistence | undefined;
  readonly #receipts = new Map<string, ConsentReceipt>();
  #lastSave: Promise<void> = Promise.resolve();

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

  async recordAndPersist(request: ConsentRequest): Promise<ConsentReceipt> {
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

  /** One save after the other, so that the last one holds everything. */
  persist(): Promise<void> {
    const save = this.#lastSave.then(() => this.#persistence?.save(this.list()));
    this.#lastSave = save.catch(() => {});
    return save;
  }

  /** What could not be saved doesn't hold either. */
  async #changeAndPersist<Result>(request: ConsentRequest, change: () => Result): Promise<Result> {
    const key = identityOf(request);
    const before = this.#receipts.get(key);
    const result = change();
    const changed = this.#receipts.get(key);
    try {
      await this.persist();
    } catch (error) {
      const isLatest = this.#receipts.get(key) === changed;
      if (isLatest && before) this.#receipts.set(key, before);
      else if (isLatest) this.#receipts.delete(key);
      throw error;
    }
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
