import { onTestFinished } from "vitest";
import { HITLEventType } from "../../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest } from "../../../../../../shared/agent/hitl-request.ts";
import { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { userContext } from "../../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { ActionRegistryHITLAdapter } from "../action-registry-hitl-adapter.ts";
import { HITLManager, type HITLManagerParts } from "../hitl-manager.ts";

/** An action registry whose questions reach a person: the user of the test contexts. */
export async function openApprovals(parts: Partial<HITLManagerParts> = {}) {
  const eventBus = new CentralEventBus();
  const store = new SQLiteJobStore(":memory:");
  await store.initialize();
  const manager = new HITLManager({ store, eventBus, ...parts });
  await manager.initialize();
  const registry = new ActionRegistry(eventBus);
  const contextService = { getActiveUserContext: async () => userContext() };
  registry.setHITLAdapter(new ActionRegistryHITLAdapter(manager, eventBus, { contextService }));
  onTestFinished(async () => {
    await manager.cleanup();
    store.close();
  });
  return {
    eventBus,
    store,
    manager,
    registry,
    contextService,
    /** What the person does with each question. */
    onQuestion(react: (request: HITLRequest) => unknown): void {
      eventBus.subscribe(HITLEventType.REQUEST_CREATED, ({ data }) =>
        react((data as { readonly request: HITLRequest }).request),
      );
    },
    answer: ({ id: requestId, executionId, respondTo }: HITLRequest, accepted: boolean, more: object = {}) =>
      manager.respondToRequest({
        requestId,
        executionId,
        accepted,
        respondedAt: 1,
        respondedBy: respondTo,
        ...more,
      }),
  };
}
