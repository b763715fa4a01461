import { describe, expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "./action-definition.ts";
import { RegisteredActions } from "./registered-actions.ts";
import { testAction } from "./testing/test-action.ts";

OTelLoggerFactory.setLogLevel("error");

const ids = (actions: RegisteredActions, filter = {}) => actions.discover(filter).map(({ id }) => id);

describe("RegisteredActions", () => {
  it.each<[Partial<ActionDefinition>, string]>([
    [{ id: "Note.echo" }, "Action ID must be in 'domain.verb' or 'domain.subdomain.verb' format"],
    [{ id: "echo" }, "Action ID must be in"],
    [{ name: "", timeoutMs: 0 }, "Invalid action definition 'note.echo': "],
    [{ execute: undefined }, "Action 'note.echo' must have an execute function"],
    [{ outputSchema: {} as never }, "Action 'note.echo' must have a valid output schema"],
    [
      { id: "vault.search.lexical", domain: "search" },
      "Action 'vault.search.lexical' has domain 'search' but ID prefix is 'vault'",
    ],
    [{ requiresApproval: "yes" as never }, "must be a boolean or a predicate function"],
    [
      { sideEffectClass: "destructive", requiresApproval: false },
      "destructive actions must require approval",
    ],
    [{ isCompensation: true, compensation: "note.redo" }, "compensations cannot chain"],
    [{ surfaces: [] }, "has an empty surfaces list"],
  ])("refuse %o", (details, message) => {
    const actions = new RegisteredActions();
    expect(() => actions.register(testAction(details))).toThrow(message);
    expect(ids(actions)).toEqual([]);
  });

  it("fill in what a definition leaves open", () => {
    const actions = new RegisteredActions();
    actions.register(testAction({ surfaces: undefined, sideEffectClass: "destructive" }));
    actions.register(testAction({ id: "note.undo", surfaces: undefined, isCompensation: true, tier: [] }));
    expect(actions.discover()).toMatchObject([
      { surfaces: ["in-app"], requiresApproval: true, timeoutMs: 30_000, compensation: null },
      { surfaces: ["internal"], sideEffectClass: "read", requiresApproval: false, tier: [] },
    ]);
    expect(actions.getImplicitlyReadIds()).toEqual(["note.undo"]);
  });

  it("are found by what they declare, in the order of their registration", () => {
    const actions = new RegisteredActions();
    actions.register(testAction({ id: "a.one", tier: ["free"], tags: ["x"], requiresApproval: () => false }));
    actions.register(testAction({ id: "b.two", tier: [], vaultScoped: false, surfaces: ["cli"] }));
    actions.register(testAction({ id: "b.three", tier: ["pro"], tags: ["y", "z"], vaultScoped: true }));
    expect(ids(actions, { tier: ["pro"] })).toEqual(["b.two", "b.three"]);
    expect(ids(actions, { vaultScoped: false })).toEqual(["b.two"]);
    expect(ids(actions, { tags: ["x", "z"], surfaces: [] })).toEqual(["a.one", "b.three"]);
    expect(ids(actions, { surfaces: ["mcp"], domain: "b" })).toEqual(["b.three"]);
    expect(actions.discover()[0]).toMatchObject({ requiresApproval: true });

    expect(() => actions.register(testAction({ id: "a.one" }))).toThrow("is already registered");
    actions.deregister("a.one");
    actions.register(testAction({ id: "a.one" }));
    expect(ids(actions)).toEqual(["b.two", "b.three", "a.one"]);
  });

  it("tell when they come and go", () => {
    const bus = new CentralEventBus();
    const events: unknown[] = [];
    bus.subscribe("system:action", ({ data }) => events.push(data));
    const actions = new RegisteredActions(bus);
    for (const id of ["a.one", "a.two", "b.one"]) actions.register(testAction({ id }));
    events.length = 0;
    expect(actions.deregisterDomain("a")).toBe(2);
    expect(actions.deregisterDomain("a")).toBe(0);
    actions.deregister("b.one");
    actions.deregister("b.one");
    expect(events).toEqual([
      { eventType: "action:domain-deregistered", domain: "a", count: 2 },
      { eventType: "action:deregistered", actionId: "b.one" },
    ]);
  });
});
