/*
 * Holds the state of one actor and controls how it is replaced, announced and saved. The getters
 * read from a single immutable state object. All three ways to change it build a candidate and end
 * in the same private step, which validates, swaps, publishes an event and then schedules a save.
 * Contexts derived for another vault or datastore scope are new objects with the same id,
 * persistence and bus, and leave the original untouched. Whoever is done with a context should
 * dispose of it, so that a change still waiting for its delay gets saved.
 */
import { randomUUID } from "node:crypto";
import type { Draft } from "immer";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import type { ContextPersistence } from "./context-persistence.ts";
import type { DatastoreScope } from "./datastore-scope.ts";
import type { AgentTrustLevel, ExecutionContextState, VaultRecord } from "./execution-context-state.ts";
import { getValueAtPath, setValueAtPath } from "./key-path.ts";
import { validState } from "./valid-state.ts";

/**
 * Only publishing is needed, so any object with that one method can stand in for the bus.
 */
export type ContextEventBus = Pick<CentralEventBus, "publish">;

export interface ExecutionContextOptions {
  /** Saves the state by itself after each change. */
  readonly autoPersist?: boolean;
  /** Milliseconds without a further change before the state is saved. */
  readonly persistDelay?: number;
}

/** The acting user, agent, plugin or application. Its state is only ever replaced by another valid one. */
export class ExecutionContext {
  readonly #persistence: ContextPersistence;
  readonly #eventBus: ContextEventBus;
  readonly #autoPersist: boolean;
  readonly #persistDelayMs: number;
  #state: ExecutionContextState;
  #pendingSave: NodeJS.Timeout | undefined;

  constructor(
    persistence: ContextPersistence,
    eventBus: ContextEventBus,
    initialState: ExecutionContextState,
    { autoPersist = true, persistDelay = 1000 }: ExecutionContextOptions = {},
  ) {
    this.#persistence = persistence;
    this.#eventBus = eventBus;
    this.#autoPersist = autoPersist;
    this.#persistDelayMs = persistDelay;
    // Throws on an invalid state, so no context exists without a valid one. Creating a context
    // neither publishes nor saves anything.
    this.#state = validState(initialState, "Invalid initial state");
  }

  get id(): string {
    return this.#state.id;
  }

  get type(): ExecutionContextState["type"] {
    return this.#state.type;
  }

  get actorId(): string {
    return this.#state.actorId;
  }

  get tier(): ExecutionContextState["tier"] {
    return this.#state.tier;
  }

  get autonomyMemory(): ExecutionContextState["autonomyMemory"] {
    return this.#state.autonomyMemory;
  }

  get userConfig(): ExecutionContextState["userConfig"] {
    return this.#state.userConfig;
  }

  get environment(): ExecutionContextState["environment"] {
    return this.#state.environment;
  }

  get capabilities(): ExecutionContextState["capabilities"] {
    return this.#state.capabilities;
  }

  get runtime(): ExecutionContextState["runtime"] {
    return this.#state.runtime;
  }

  get agent(): ExecutionContextState["agent"] {
    return this.#state.agent;
  }

  get plugin(): ExecutionContextState["plugin"] {
    return this.#state.plugin;
  }

  get app(): ExecutionContextState["app"] {
    return this.#state.app;
  }

  get vaults(): readonly VaultRecord[] {
    return this.#state.environment.vaults;
  }

  get activeVault(): VaultRecord | undefined {
    // Gives undefined both when no vault is active and when the active id is not in the list.
    return this.vaults.find((vault) => vault.id === this.#state.environment.activeVaultId);
  }

  get activeVaultPath(): string | undefined {
    return this.activeVault?.path;
  }

  get trustLevel(): AgentTrustLevel | undefined {
    return this.#state.agent?.trustLevel;
  }

  /** The same actor at work in this vault, and in no other. */
  inVault(vault: VaultRecord): ExecutionContext {
    // The three values belong together: with the list alone replaced, the active id could still
    // name a vault that is no longer in it.
    return this.withEnvironment({ vaults: [vault], activeVaultId: vault.id, workingDirectory: vault.path });
  }

  /** The same actor somewhere else. Of what changes in such a context nothing is saved by itself. */
  withEnvironment(changes: Partial<ExecutionContextState["environment"]>): ExecutionContext {
    // Merges one level deep: a field left out keeps its value, while one given as undefined is
    // cleared. The constructor validates the result.
    const state = { ...this.#state, environment: { ...this.#state.environment, ...changes } };
    return new ExecutionContext(this.#persistence, this.#eventBus, state, { autoPersist: false });
  }

  /** The same actor, who may read these datastores alone. */
  withDatastoreScope(datastoreScope: DatastoreScope): ExecutionContext {
    // Only the scope is exchanged and the other capabilities stay. A scope that was already set is
    // replaced, not combined with the new one.
    const { data, ...others } = this.#state.capabilities;
    const state = { ...this.#state, capabilities: { ...others, data: { ...data, datastoreScope } } };
    return new ExecutionContext(this.#persistence, this.#eventBus, state, { autoPersist: false });
  }

  /** A copy of the whole state, as worker tasks carry it. */
  getSnapshot(): ExecutionContextState {
    return structuredClone(this.#state);
  }

  /** Sets one nested value: `updatePath("environment", "activeVaultId", vaultId)`. */
  updatePath(...pathAndValue: [...path: string[], value: unknown]): void {
    // Counts arguments, not values: `updatePath("id")` is refused, but
    // `updatePath("autonomyMemory", undefined)` has two and clears the field.
    if (pathAndValue.length < 2) throw new Error("Path must have at least one key and a value");
    const path = pathAndValue.slice(0, -1) as string[];
    // setValueAtPath writes in place, so it has to work on a copy. The current state is frozen and
    // must also survive if validation fails.
    const next = structuredClone(this.#state);
    setValueAtPath(next, path, pathAndValue.at(-1));
    this.#replace(next, path);
  }

  /**
   * The producer has to change the draft it is given, because its return value is ignored. If it
   * throws, the state stays as it was.
   */
  updateWithProducer(producer: (draft: Draft<ExecutionContextState>) => void): void {
    const next = structuredClone(this.#state) as Draft<ExecutionContextState>;
    producer(next);
    this.#replace(next, []);
  }

  setState(state: ExecutionContextState): void {
    this.#replace(state, []);
  }

  async setCredential(key: string, value: string): Promise<void> {
    try {
      // The user may have to unlock the keyring for it.
      await findService(ServiceTokens.EncryptionService)?.fetchKey();
      this.#persistence.setCredential(this.id, key, value);
      // Names the key but leaves out the value, since everyone subscribed to the bus can read the
      // event.
      this.#publish(SSEventType.CONTEXT_CREDENTIAL_UPDATED, "SECURITY", { key });
    } catch (error) {
      console.error(`[ExecutionContext] Failed to set credential '${key}':`, error);
      throw error;
    }
  }

  /** Saves at once whatever a delayed save would still have to do. */
  async flush(): Promise<void> {
    // A failing save rejects the promise here, whereas the delayed one can only log it.
    this.#save();
  }

  async dispose(): Promise<void> {
    await this.flush();
  }

  #replace(candidate: ExecutionContextState, path: readonly string[]): void {
    const previous = this.#state;
    // Validation comes first: if it throws, the assignment does not happen, and neither an event
    // nor a save follows.
    this.#state = validState(candidate, "Invalid state after update");
    this.#announce(path, previous);
    this.#saveLater();
  }

  /**
   * With an empty path, old and new value are the two whole states and `path` is an empty string.
   * A failure to publish is only logged, because the change has already been made and still has to
   * be saved.
   */
  #announce(path: readonly string[], previous: ExecutionContextState): void {
    try {
      this.#publish(SSEventType.CONTEXT_UPDATED, "STATE", {
        contextId: this.id,
        contextType: this.type,
        path: path.join("."),
        oldValue: getValueAtPath(previous, path),
        newValue: getValueAtPath(this.#state, path),
        fullState: this.getSnapshot(),
      });
    } catch (error) {
      console.error("[ExecutionContext] Failed to publish event:", error);
    }
  }

  #publish(type: string, category: string, data: unknown): void {
    this.#eventBus.publish({
      id: randomUUID(),
      type,
      timestamp: Date.now(),
      category,
      severity: "info",
      correlationId: this.id,
      data,
    });
  }

  #saveLater(): void {
    if (!this.#autoPersist) return;
    // Restarts the delay, so a burst of changes ends in one save of the latest state. A steady
    // stream of changes closer together than the delay keeps putting it off.
    clearTimeout(this.#pendingSave);
    this.#pendingSave = setTimeout(() => {
      // Nobody awaits a timer, so an error that left this callback would be an uncaught exception
      // in Node.
      try {
        this.#save();
      } catch (error) {
        console.error("[ExecutionContext] Failed to save state:", error);
      }
    }, this.#persistDelayMs);
  }

  #save(): void {
    // Cancels a waiting timer, so that a flush is not followed by a second save of the same state.
    // It writes even if none was waiting, which is how contexts without automatic saving are
    // stored.
    clearTimeout(this.#pendingSave);
    this.#persistence.saveExecutionContext(this.#state);
  }
}
