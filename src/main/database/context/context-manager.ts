/*
 * Keeps contexts in a map by id, together with their type, creation time and last access. Lookups
 * through get renew the access time, and the cleanup methods compare that time with an idle limit
 * to choose what to dispose of. Single, bulk and idle disposal by type share one private routine
 * that removes an entry only after its context has been disposed of.
 */
import type { ExecutionContext } from "./execution-context.ts";
import type { ActorType } from "./execution-context-state.ts";

interface RegisteredContext {
  readonly context: ExecutionContext;
  readonly type: ActorType;
  readonly createdAt: number;
  lastAccessedAt: number;
}

interface ContextAge {
  readonly id: string;
  readonly createdAt: number;
}

export interface ContextManagerStats {
  readonly total: number;
  readonly byType: Record<ActorType, number>;
  readonly oldestContext: ContextAge | null;
  readonly newestContext: ContextAge | null;
}

const ONE_HOUR_MS = 60 * 60 * 1000;

/** Registry of the contexts that live longer than one request. */
export class ContextManager {
  // A map keeps the order of registration.
  readonly #entries = new Map<string, RegisteredContext>();

  register(context: ExecutionContext, type: ActorType): void {
    if (this.has(context.id)) throw new Error(`Context '${context.id}' is already registered`);
    const now = Date.now();
    this.#entries.set(context.id, { context, type, createdAt: now, lastAccessedAt: now });
  }

  /** Forgets the context without disposing of it. */
  unregister(id: string): boolean {
    return this.#entries.delete(id);
  }

  get(id: string): ExecutionContext | undefined {
    const entry = this.#entries.get(id);
    // Only get, and getByType through it, count as use. The methods has, getType and getAllIds
    // leave the idle time running.
    if (entry) entry.lastAccessedAt = Date.now();
    return entry?.context;
  }

  getByType(type: ActorType): ExecutionContext[] {
    return this.#idsOfType(type).map((id) => this.get(id)!);
  }

  getAllIds(): string[] {
    return [...this.#entries.keys()];
  }

  count(): number {
    return this.#entries.size;
  }

  has(id: string): boolean {
    return this.#entries.has(id);
  }

  getType(id: string): ActorType | undefined {
    return this.#entries.get(id)?.type;
  }

  async disposeAgent(id: string): Promise<void> {
    // An id that is not registered passes this check and disposal then does nothing, so disposing
    // twice in a row is harmless.
    if (this.has(id) && this.getType(id) !== "agent")
      throw new Error(`Context '${id}' is not an agent context`);
    await this.#dispose([id]);
  }

  async disposePlugin(id: string): Promise<void> {
    if (this.has(id) && this.getType(id) !== "plugin")
      throw new Error(`Context '${id}' is not a plugin context`);
    await this.#dispose([id]);
  }

  async disposeAllAgents(): Promise<void> {
    await this.#dispose(this.#idsOfType("agent"));
  }

  async disposeAllPlugins(): Promise<void> {
    await this.#dispose(this.#idsOfType("plugin"));
  }

  async disposeAll(): Promise<void> {
    // The map is cleared only once every context has been disposed of. One rejection leaves all
    // entries registered, including those whose disposal succeeded.
    await Promise.all([...this.#entries.values()].map(({ context }) => context.dispose()));
    this.#entries.clear();
  }

  async flushAll(): Promise<void> {
    await Promise.all([...this.#entries.values()].map(({ context }) => context.flush()));
  }

  getStats(): ContextManagerStats {
    const byType: Record<ActorType, number> = { user: 0, agent: 0, plugin: 0, app: 0 };
    let oldestContext: ContextAge | null = null;
    let newestContext: ContextAge | null = null;
    for (const [id, { type, createdAt }] of this.#entries) {
      byType[type] += 1;
      // Strict comparisons let the earlier registered context win when creation times are equal.
      if (!oldestContext || createdAt < oldestContext.createdAt) oldestContext = { id, createdAt };
      if (!newestContext || createdAt > newestContext.createdAt) newestContext = { id, createdAt };
    }
    return { total: this.count(), byType, oldestContext, newestContext };
  }

  cleanupStaleAgents(maxIdleTime = ONE_HOUR_MS): Promise<number> {
    return this.#disposeIdle("agent", maxIdleTime);
  }

  cleanupStalePlugins(maxIdleTime = ONE_HOUR_MS): Promise<number> {
    return this.#disposeIdle("plugin", maxIdleTime);
  }

  async #disposeIdle(type: ActorType, maxIdleMs: number): Promise<number> {
    const now = Date.now();
    // A context idle for exactly the limit stays: with the default, 3,600,000 ms is kept and
    // 3,600,001 ms is disposed of. The time is read directly because get would renew it.
    const idle = this.#idsOfType(type).filter(
      (id) => now - this.#entries.get(id)!.lastAccessedAt > maxIdleMs,
    );
    await this.#dispose(idle);
    return idle.length;
  }

  async #dispose(ids: readonly string[]): Promise<void> {
    await Promise.all(
      ids.map(async (id) => {
        // The entry is deleted after the await, so a context that fails to dispose stays
        // registered and can be tried again. The others carry on, although the caller sees the
        // first rejection without waiting for them.
        await this.#entries.get(id)?.context.dispose();
        this.#entries.delete(id);
      }),
    );
  }

  #idsOfType(type: ActorType): string[] {
    return this.getAllIds().filter((id) => this.getType(id) === type);
  }
}
