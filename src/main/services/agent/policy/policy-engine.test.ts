import { describe, expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { createPolicyEngine } from "./create-policy-engine.ts";
import { PolicyEngine } from "./policy-engine.ts";
import { ToolRateLimitPolicy } from "./tool-rate-limit-policy.ts";
import type { PolicyCheckContext, ToolSecurityPolicy } from "./tool-security-policy.ts";

OTelLoggerFactory.setLogLevel("error");

const AGENT: PolicyCheckContext = {
  actorType: "agent",
  trustLevel: "trusted",
  allowedVaults: ["home"],
  scopeLock: { datastoreIds: ["1"], datasourceIds: [] },
};

function policy(id: string, check: () => Promise<{ allowed: boolean; reason?: string }>): ToolSecurityPolicy {
  return { id, name: `Policy ${id}`, description: "", check };
}

describe("the policies of agents' own tools", () => {
  it.each<[string, unknown, Partial<PolicyCheckContext>, string | undefined]>([
    ["a vault of the agent's", { vaultId: "home" }, {}, undefined],
    ["another vault", { vault_id: "work" }, {}, "Agent does not have access to vault 'work'"],
    ["another vault in the scope", { scope: { vaultId: "work" } }, {}, "Agent does not have access to"],
    ["an empty id, which hides the older field", { vaultId: "", vault_id: "work" }, {}, undefined],
    [
      "any vault without a grant",
      { vaultId: "home" },
      { allowedVaults: [] },
      "Agent does not have access to",
    ],
    ["another vault for a user", { vaultId: "work" }, { actorType: "user" }, undefined],
    [
      "a datastore outside the lock",
      { datastore_id: "2", scope: { datastoreId: "1" } },
      {},
      'Tool "notes" requested datastore "2" outside scope lock',
    ],
    ["a datastore outside the lock by its number", { datastoreId: 2 }, {}, 'requested datastore "2"'],
    ["any datasource", { datasourceId: "9" }, {}, undefined],
    [
      "a tool above the agent's trust",
      {},
      { trustLevel: "restricted" },
      "Agent trust level 'restricted' does not permit tool 'notes'",
    ],
  ])("decide about %s", async (_case, input, context, reason) => {
    const engine = createPolicyEngine(new ToolRateLimitPolicy());
    const result = await engine.evaluate("notes", input, { ...AGENT, ...context });
    expect(result.allowed).toBe(reason === undefined);
    if (reason) expect(result.reason).toContain(reason);
  });

  it("limit how often a run calls one tool, refused calls included", async () => {
    const rateLimit = new ToolRateLimitPolicy(2);
    const engine = createPolicyEngine(rateLimit);
    const call = async (executionId: string | undefined, toolId = "notes", vaultId = "home") =>
      (await engine.evaluate(toolId, { vaultId }, { ...AGENT, executionId })).reason;
    expect(await call("run-1", "notes", "work")).toContain("access to vault");
    expect(await call("run-1")).toBeUndefined();
    expect(await call("run-1")).toBe("Tool 'notes' exceeded 2 invocations");
    expect([await call("run-1", "mail"), await call("run-10"), await call(undefined)]).toEqual([
      undefined,
      undefined,
      undefined,
    ]);
    expect(await call("run-10")).toBeUndefined();
    rateLimit.clearExecution("run-1");
    expect(await call("run-1")).toBeUndefined();
    expect(await call("run-10")).toContain("exceeded");
  });

  it("refuse everything when there are none, and when one of them is broken", async () => {
    const engine = new PolicyEngine();
    const evaluate = () => engine.evaluate("notes", {}, {});
    expect(await evaluate()).toEqual({ allowed: false, reason: "No security policies loaded" });
    engine.registerPolicy(policy("first", () => Promise.reject(new Error("broken"))));
    engine.registerPolicy(policy("second", async () => ({ allowed: false, reason: "second" })));
    const reason = "System error evaluating security policy: Policy first";
    expect(await evaluate()).toEqual({ allowed: false, reason });
    engine.registerPolicy(policy("first", async () => ({ allowed: false, reason: "still first" })));
    expect(await evaluate()).toEqual({ allowed: false, reason: "still first" });
  });
});
