import { randomUUID } from "node:crypto";

/** Proof that the user chose a folder in the folder dialog while a vault was active. */
export interface OutputPathGrant {
  readonly id: string;
  /** Exactly as the dialog gave it. */
  readonly path: string;
  readonly vaultId: string;
  readonly mintedAt: number;
  readonly expiresAt: number;
}

export type GrantRefusal =
  | "grant-required"
  | "grant-already-used"
  | "grant-not-found"
  | "grant-expired"
  | "grant-path-mismatch"
  | "grant-vault-mismatch";

export type GrantVerification = { readonly ok: true } | { readonly ok: false; readonly reason: GrantRefusal };

interface GrantCheck {
  readonly id: string | undefined;
  readonly path: string;
  readonly vaultId: string;
  readonly now?: number;
}

/** Longer than anybody takes from the choice of a folder to the start of the export. */
const DEFAULT_TTL_MS = 30 * 60_000;

/** The window may export only into folders that its user chose, once for each choice. */
export class OutputPathGrantStore {
  readonly #ttlMs: number;
  readonly #now: () => number;
  readonly #randomId: () => string;
  readonly #grants = new Map<string, OutputPathGrant>();
  /** Until when it is known that a grant was used. */
  readonly #consumed = new Map<string, number>();

  constructor({
    ttlMs = DEFAULT_TTL_MS,
    now = Date.now,
    randomId = randomUUID,
  }: { readonly ttlMs?: number; readonly now?: () => number; readonly randomId?: () => string } = {}) {
    this.#ttlMs = ttlMs;
    this.#now = now;
    this.#randomId = randomId;
  }

  mint({ path, vaultId }: Pick<OutputPathGrant, "path" | "vaultId">): OutputPathGrant {
    const mintedAt = this.#now();
    const grant = { id: this.#randomId(), path, vaultId, mintedAt, expiresAt: mintedAt + this.#ttlMs };
    this.#grants.set(grant.id, grant);
    return grant;
  }

  /** Uses the grant up when all is right. One that was shown for another path or vault stays good for its own. */
  verify({ id, path, vaultId, now = this.#now() }: GrantCheck): GrantVerification {
    if (!id) return refuse("grant-required");
    const grant = this.#grants.get(id);
    if (!grant) return refuse(this.#consumed.has(id) ? "grant-already-used" : "grant-not-found");
    if (now >= grant.expiresAt) {
      this.#consume(grant, now + this.#ttlMs);
      return refuse("grant-expired");
    }
    if (grant.path !== path) return refuse("grant-path-mismatch");
    if (grant.vaultId !== vaultId) return refuse("grant-vault-mismatch");
    this.#consume(grant, grant.expiresAt);
    return { ok: true };
  }

  clear(): void {
    this.#grants.clear();
    this.#consumed.clear();
  }

  clearForVault(vaultId: string): void {
    for (const grant of this.#grants.values()) if (grant.vaultId === vaultId) this.#grants.delete(grant.id);
  }

  /** Forgets what can't matter any more. */
  prune(): void {
    const now = this.#now();
    for (const { id, expiresAt } of this.#grants.values()) if (now >= expiresAt) this.#grants.delete(id);
    for (const [id, until] of this.#consumed) if (now >= until) this.#consumed.delete(id);
  }

  size(): number {
    return this.#grants.size;
  }

  consumedSize(): number {
    return this.#consumed.size;
  }

  #consume({ id }: OutputPathGrant, rememberedUntil: number): void {
    this.#grants.delete(id);
    this.#consumed.set(id, rememberedUntil);
  }
}

const refuse = (reason: GrantRefusal): GrantVerification => ({ ok: false, reason });
