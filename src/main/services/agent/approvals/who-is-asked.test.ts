import { expect, it } from "vitest";
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { agentContext, appContext, userContext } from "../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { openApprovals } from "./testing/open-approvals.ts";

OTelLoggerFactory.setLogLevel("error");

const VAULT = "vault-1";
const GRANTED = "note.tag";

/** "asks" stands for: runs after a person's yes, and not after a no. */
type Outcome = "runs" | "asks" | "refused";
type Outcomes = readonly [Outcome, Outcome, Outcome, Outcome, Outcome, Outcome, Outcome];

const CALLERS: readonly (readonly [who: string, context: ExecutionContext, surface: ActionSurface])[] = [
  ["the user in the window", userContext(VAULT), "in-app"],
  ["an agent", agentIn("agent-1"), "in-app"],
  ["a project's agent", agentIn(`project:${VAULT}:1`, true), "in-app"],
  ["an AI program outside", userContext(VAULT), "mcp"],
  ["a program that answers in a project’s agent’s place", agentIn(`project:${VAULT}:1`, true), "mcp"],
  ["a schedule", appContext(), "internal"],
  ["a chat bot", agentIn(`connection:${VAULT}`), "in-app"],
];

const WRITES = { sideEffectClass: "write", hitl: { agent: "required" } } as const;
const INSIDE = { surfaces: ["in-app"] } as const;

const ACTIONS: readonly (readonly [what: string, Partial<ActionDefinition>, Outcomes])[] = [
  // The window, an agent, a project’s, an AI program, one in an agent’s place, a schedule, a chat bot.
  ["reads", { sideEffectClass: "read" }, ["runs", "runs", "runs", "runs", "runs", "runs", "runs"]],
  ["writes", WRITES, ["runs", "asks", "asks", "asks", "asks", "runs", "asks"]],
  [
    "writes, allowed for good",
    { ...WRITES, id: GRANTED },
    ["runs", "runs", "runs", "asks", "asks", "runs", "asks"],
  ],
  [
    "deletes, though it may write for good",
    { ...WRITES, id: GRANTED, sideEffectClass: "destructive" },
    ["asks", "asks", "asks", "asks", "asks", "runs", "refused"],
  ],
  [
    "deletes",
    { sideEffectClass: "destructive" },
    ["asks", "asks", "asks", "asks", "asks", "runs", "refused"],
  ],
  ["asks everybody", { requiresApproval: true }, ["asks", "asks", "asks", "asks", "asks", "runs", "asks"]],
  ["stays inside", INSIDE, ["runs", "runs", "runs", "refused", "refused", "runs", "runs"]],
  [
    "is for outside",
    { surfaces: ["mcp"] },
    ["refused", "refused", "refused", "runs", "runs", "runs", "refused"],
  ],
  [
    "is for paying users",
    { tier: ["pro"] },
    ["runs", "refused", "refused", "runs", "refused", "runs", "refused"],
  ],
  [
    "reads a whole vault",
    { vaultScoped: true, sideEffectClass: "read" },
    ["runs", "runs", "refused", "runs", "refused", "refused", "runs"],
  ],
  [
    "reads a vault's datastores",
    { vaultScoped: true, sideEffectClass: "read", dataScope: { kind: "custom" } },
    ["runs", "runs", "runs", "runs", "runs", "refused", "runs"],
  ],
  [
    "needs named datastores",
    { scopePolicy: { requiredOnMcp: true, requiredOnAgentActor: true } },
    ["runs", "refused", "refused", "refused", "refused", "runs", "refused"],
  ],
];

function agentIn(actorId: string, isBound = false): ExecutionContext {
  const agent = agentContext("sandboxed", VAULT);
  agent.updateWithProducer((state) => {
    state.actorId = actorId;
    state.tier = "free";
    state.autonomyMemory = { [GRANTED]: { sideEffectClass: "write", grantedAt: 1 } };
    if (isBound) {
      state.capabilities.data.datastoreScope = {
        source: "project",
        vaultId: VAULT,
        datastoreIds: ["1"],
        lockSource: "project-live",
      };
    }
  });
  return agent;
}

it.each(ACTIONS)("knows who may do what %s", async (_what, details, expected) => {
  const { registry, onQuestion, answer } = await openApprovals();
  const action = testAction({ tier: ["free"], ...details });
  registry.register(action);
  let isAllowed = true;
  onQuestion((request) => answer(request, isAllowed));
  const outcomes: Outcome[] = [];
  for (const [, context, surface] of CALLERS) {
    const isDone: boolean[] = [];
    for (isAllowed of [true, false]) {
      isDone.push((await registry.invoke(action.id, {}, context, { surface })).success);
    }
    const [withYes, withNo] = isDone;
    outcomes.push(withNo ? "runs" : withYes ? "asks" : "refused");
  }
  const table = (of: readonly Outcome[]) =>
    Object.fromEntries(CALLERS.map(([who], index) => [who, of[index]]));
  expect(table(outcomes)).toEqual(table(expected));
});
