/*
 * Creates the action registry and the runtime for action work, binds both as singletons and
 * registers the first actions. The parts refer to each other through functions that are called
 * later, so that they don't depend on the order in which everything else is bound.
 */
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import { createActionListAction } from "../../services/action-registry/catalog/create-action-list-action.ts";
import { ActionWorkDescriptorRegistry } from "../../services/action-registry/work/action-work-descriptor-registry.ts";
import { ActionWorkRuntime } from "../../services/action-registry/work/action-work-runtime.ts";
import { createActionWorkActions } from "../../services/action-registry/work/create-action-work-actions.ts";
import { createClearUserDataAction } from "../../window/user-data/create-clear-user-data-action.ts";

/** Binds what runs actions, with those actions that belong to no subsystem. */
export function bindActionRegistry(container: DIContainer, bus: CentralEventBus): void {
  // The receipt store may not be bound yet, or not at all. Looking it up on demand lets the
  // registry exist before it.
  const registry = new ActionRegistry(bus, () =>
    container.hasBinding(ServiceTokens.ReceiptStore)
      ? container.resolve(ServiceTokens.ReceiptStore)
      : undefined,
  );
  const descriptorRegistry = new ActionWorkDescriptorRegistry({
    // Asks the registry at the time of the call, so actions registered later are found too.
    hasAction: (actionId) => registry.get(actionId) !== undefined,
  });
  const workRuntime = new ActionWorkRuntime({ descriptorRegistry });
  container.bind(ServiceTokens.ActionRegistry, registry, { type: "singleton" });
  container.bind(ServiceTokens.ActionWorkRuntime, workRuntime, { type: "singleton" });
  // These need the registry, and the first group resolves the work runtime from the container,
  // hence the bindings above.
  const actions = [
    ...createActionWorkActions(() => container.resolve(ServiceTokens.ActionWorkRuntime)),
    createActionListAction(registry),
    createClearUserDataAction(),
  ];
  for (const action of actions) registry.register(action);
}
