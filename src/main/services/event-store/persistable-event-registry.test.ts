/*
 * Checks that the event lists of the subsystems fit into one registry, and what is left behind
 * when a list doesn't fit. Channels must be unique, while several of them may share a domain type.
 */
import { expect, it } from "vitest";
import { ImportRunEventType, ImportV2EventType } from "../../../../shared/channels/import.ts";
import { EXTERNAL_AGENT_PERSISTABLE_EVENTS } from "../external-agent/turns/external-agent-persistable-events.ts";
import { SCHEDULER_PERSISTABLE_EVENTS } from "../scheduler/scheduler-persistable-events.ts";
import { BUILTIN_PERSISTABLE_EVENTS } from "./builtin-persistable-events.ts";
import { PersistableEventRegistry } from "./persistable-event-registry.ts";

it("takes the lists of all subsystems together", () => {
  const registry = new PersistableEventRegistry();
  const lists = [BUILTIN_PERSISTABLE_EVENTS, SCHEDULER_PERSISTABLE_EVENTS, EXTERNAL_AGENT_PERSISTABLE_EVENTS];
  for (const list of lists) registry.register(list);
  // Registering throws on a channel that occurs twice, so getting here already shows that the
  // lists don't overlap.
  expect(registry.size).toBe(lists.flat().length);
  expect(registry.resolve(ImportRunEventType.IMPORT_COMPLETED)).toBe("import.completed");
  expect(registry.resolve(ImportV2EventType.OPERATION_COMPLETED)).toBe("import.completed");
  expect(registry.resolve("schedule.fired")).toBe("schedule.started");
  // A channel that no list names resolves to null, which means that it isn't stored.
  expect(registry.resolve("agent:execution-completed")).toBeNull();
});

it("refuses a channel that is known, and keeps what stood before it", () => {
  const registry = new PersistableEventRegistry();
  const mapping = (channel: string) => ({ channel, domainType: channel });
  registry.register([mapping("a")]);
  expect(() => registry.register([mapping("b"), mapping("a"), mapping("c")], "notes")).toThrow(
    "PersistableEventRegistry: channel 'a' already registered (attempted by notes)",
  );
  // The list is taken in order and stops at "a": "b" stays, and "c" is not reached.
  expect([registry.isRegistered("b"), registry.isRegistered("c")]).toEqual([true, false]);
});
