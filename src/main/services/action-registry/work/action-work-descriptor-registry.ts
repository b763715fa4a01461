/*
 * Holds at most one work descriptor for each action id, in memory. Registration first asks the
 * hasAction callback about the id, then refuses duplicates, and only then stores, so a refused
 * descriptor changes nothing.
 */
import type { ActionWorkDescriptor } from "./action-work-descriptor.ts";

export interface ActionWorkDescriptorRegistryOptions {
  /** Without it, every action counts as known. */
  readonly hasAction?: (actionId: string) => boolean;
}

export class ActionWorkDescriptorRegistry {
  readonly #descriptors = new Map<string, ActionWorkDescriptor>();
  readonly #hasAction: (actionId: string) => boolean;

  constructor({ hasAction = () => true }: ActionWorkDescriptorRegistryOptions = {}) {
    this.#hasAction = hasAction;
  }

  register(descriptor: ActionWorkDescriptor): void {
    const { actionId } = descriptor;
    if (!this.#hasAction(actionId)) {
      throw new Error(`Cannot register action-work descriptor for unknown action '${actionId}'`);
    }
    // Throws instead of replacing, so the descriptor registered first stays in force.
    if (this.has(actionId)) {
      throw new Error(`Action-work descriptor already registered for '${actionId}'`);
    }
    this.#descriptors.set(actionId, descriptor);
  }

  get(actionId: string): ActionWorkDescriptor | undefined {
    return this.#descriptors.get(actionId);
  }

  has(actionId: string): boolean {
    return this.#descriptors.has(actionId);
  }

  /**
   * A fresh array in order of registration; changing it leaves the registry untouched.
   */
  list(): ActionWorkDescriptor[] {
    return [...this.#descriptors.values()];
  }
}
