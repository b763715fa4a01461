/*
 * Holds the provider instances in a map by id that starts out with the defaults. A change takes
 * effect in memory at once and reaches the persistence through `persist`, which `upsertAndPersist`
 * calls itself and `setEnabled` leaves to its caller. `initialize` has to finish before the first
 * save, because a save writes the whole map and would replace stored records that haven't been
 * read yet.
 */
import { randomUUID } from "node:crypto";
import type {
  ProviderInstance,
  ProviderInstanceInput,
  ProviderKind,
} from "../../../../../shared/external-agent/provider-instance.ts";
import { createDefaultInstances, defaultFileCapabilities } from "./default-provider-instances.ts";

export interface ProviderInstancePersistence {
  load(): Promise<readonly ProviderInstance[]>;
  save(instances: readonly ProviderInstance[]): Promise<void>;
}

/** The programs that the user has set up, with those that are there from the beginning. */
export class ProviderInstanceStore {
  readonly #persistence: ProviderInstancePersistence | undefined;
  readonly #instances = new Map(createDefaultInstances().map((instance) => [instance.id, instance]));
  #lastSave: Promise<void> = Promise.resolve();

  constructor(persistence?: ProviderInstancePersistence) {
    this.#persistence = persistence;
  }

  async initialize(): Promise<void> {
    // A stored record takes the place of the default with the same id and keeps its position, so
    // the defaults stay first in `list`.
    for (const instance of (await this.#persistence?.load()) ?? [])
      this.#instances.set(instance.id, instance);
  }

  list(providerKind?: ProviderKind): ProviderInstance[] {
    const instances = [...this.#instances.values()];
    return providerKind ? instances.filter((instance) => instance.providerKind === providerKind) : instances;
  }

  get(id: string): ProviderInstance | undefined {
    return this.#instances.get(id);
  }

  require(id: string): ProviderInstance {
    const instance = this.#instances.get(id);
    if (!instance) throw new Error(`External runtime instance not found: ${id}`);
    return instance;
  }

  /** What the input leaves out is cleared, but for what files the program takes. */
  upsert(input: ProviderInstanceInput): ProviderInstance {
    const existing = input.id === undefined ? undefined : this.#instances.get(input.id);
    const now = Date.now();
    const instance: ProviderInstance = {
      ...input,
      id: input.id ?? randomUUID(),
      fileCapabilities: input.fileCapabilities ?? existing?.fileCapabilities ?? defaultFileCapabilities(),
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
    };
    this.#instances.set(instance.id, instance);
    return instance;
  }

  /** What can't be saved holds until the application ends. */
  async upsertAndPersist(input: ProviderInstanceInput): Promise<ProviderInstance> {
    const instance = this.upsert(input);
    await this.persist();
    return instance;
  }

  setEnabled(id: string, enabled: boolean): ProviderInstance {
    // A copy, so that an instance handed out earlier doesn't change under its holder.
    const instance = { ...this.require(id), enabled, updatedAt: Date.now() };
    this.#instances.set(id, instance);
    return instance;
  }

  /** One save after the other, so that the last one holds everything. */
  persist(): Promise<void> {
    // The list is taken when the turn of this save comes, so it includes changes made while an
    // earlier save was running.
    const save = this.#lastSave.then(() => this.#persistence?.save(this.list()));
    // A failed save must not block those after it. The caller still gets the failure from `save`.
    this.#lastSave = save.catch(() => {});
    return save;
  }
}
