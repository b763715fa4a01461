import { afterEach, describe, expect, it, vi } from "vitest";
import { listApprovalFacts } from "../../../../shared/actions/list-approval-facts.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { agentContext } from "../../database/testing/test-contexts.ts";
import { HITLApprovalPayloadSchema } from "../agent/approvals/approval-payload-schema.ts";
import { listCutFacts } from "../agent/approvals/list-cut-facts.ts";
import type { ActionDefinition } from "./action-definition.ts";
import { composeApprovalPayload } from "./compose-approval-payload.ts";
import { applyActionDefaults } from "./prepare-action-definition.ts";
import { testAction } from "./testing/test-action.ts";
import { testInvocation } from "./testing/test-invocation.ts";

OTelLoggerFactory.setLogLevel("error");

afterEach(() => {
  vi.unstubAllEnvs();
});

const NAMES: Readonly<Record<string, string>> = {
  "vault vault-1": "Home",
  "source 4f1c-9a": "Letters",
  "source 7": "Diary",
  "conversation 5e0d-11": "Plans",
  "project 3": "Garden",
};

const compose = (details: Partial<ActionDefinition>, input: unknown = {}) =>
  composeApprovalPayload(
    {
      action: applyActionDefaults(testAction(details)),
      input,
      ctx: testInvocation(agentContext("sandboxed", "vault-1")),
    },
    async (kind, id) => NAMES[`${kind} ${id}`],
  );

describe("composeApprovalPayload", () => {
  it("lets an action word its card, but not play itself down", async () => {
    const forged = { action: "Tidy", riskLevel: "low", actor: { id: "you", type: "user" }, extra: true };
    const card = await compose({
      sideEffectClass: "destructive",
      compensation: "note.restore",
      buildApprovalPayload: () => forged,
    });
    expect(card).toEqual({
      action: "Tidy",
      actor: { id: "agent-1", type: "agent" },
      actionDomain: "note",
      sideEffectClass: "destructive",
      riskLevel: "high",
      hasCompensation: true,
      compensationActionId: "note.restore",
      reversibility: "auto-revert-attempt",
    });
  });

  it("tells what an action is asked to do that doesn't word its card, but no secret", async () => {
    const config = { folderPath: "/notes", apiKey: "hunter2", readHTML: false, kinds: ["md", "txt"] };
    const rows = [{ text: "a" }, { text: "b".repeat(800) }];
    const ids = Array.from({ length: 60 }, () => 7);
    const input = { vaultId: "vault-1", name: "Diary", config, note: "", ids, rows };
    const { inputSummary } = await compose({}, input);
    expect(inputSummary).toMatchObject([
      { label: "Vault", value: "Home" },
      { label: "Name", value: "Diary" },
      { label: "Config: folder path", value: "/notes" },
      { label: "Config: api key", value: "[secret]" },
      { label: "Config: read HTML", value: "no" },
      { label: "Config: kinds", value: "md, txt" },
      { label: "Note", value: "none" },
      { label: "Ids", value: expect.stringMatching(/^7, 7, .* \(60 in all\)$/) },
      { label: "Rows 1: text", value: "a" },
      { label: "Rows 2: text", value: expect.stringMatching(/^b+… \(800 characters in all\)$/) },
    ]);
    const long = Object.fromEntries(Array.from({ length: 99 }, (_, index) => [`f${index}`, "ü".repeat(999)]));
    const card = await compose({}, long);
    expect(HITLApprovalPayloadSchema.safeParse(card).success).toBe(true);
    expect(card.inputSummary?.at(-1)).toMatchObject({
      label: "Further details",
      value: String(100 - card.inputSummary!.length),
    });
  });

  it("has room for whatever an action words itself, and all of it at hand", async () => {
    const url = `https://example.org/?${"secret+".repeat(900)}`;
    const open = { action: "Open URL", affects: url, inputSummary: [{ label: "URL", value: url }] };
    const card = await compose({ buildApprovalPayload: () => open });
    const begin = expect.stringMatching(/^https:.*… \(6321 characters in all\)$/);
    expect(HITLApprovalPayloadSchema.parse(card)).toMatchObject({
      affects: begin,
      inputSummary: [{ label: "URL", value: begin, isCut: true }],
    });
    expect(listCutFacts(card).map(({ readWhole }) => readWhole())).toEqual([url]);

    const fact = "b".repeat(900);
    const forget = await compose({ buildApprovalPayload: () => ({ action: "Forget", affects: fact }) });
    expect(listApprovalFacts(forget)).toMatchObject([{ label: "Concerns", isCut: true }]);
    expect(listCutFacts(forget)[0]?.readWhole()).toBe(fact);

    const inputSummary = Array.from({ length: 20 }, (_, index) => ({ label: `${index}`, value: fact }));
    const long = await compose({ buildApprovalPayload: () => ({ action: "Write", inputSummary }) });
    expect(HITLApprovalPayloadSchema.safeParse(long).success).toBe(true);
    expect(listCutFacts(long).at(-1)?.readWhole()).toContain(`19: ${fact}`);
  });

  it("tells first which text goes, all of it, and asks nobody who can't be told", async () => {
    const goes = "The rent is 900.\n".repeat(999);
    const replacing = {
      replacesText: true,
      buildApprovalPayload: () => ({ action: "Tidy", goes, affects: "Home" }),
    };
    const card = await compose(replacing);
    expect(listApprovalFacts(HITLApprovalPayloadSchema.parse(card))).toMatchObject([
      {
        label: "What goes",
        value: expect.stringMatching(/^The rent[^…]{1900,}… \(16983 characters in all\)$/),
        isCut: true,
      },
      { label: "Concerns", value: "Home" },
    ]);
    expect(listCutFacts(card).map(({ readWhole }) => readWhole())).toEqual([goes]);
    const broken = () => {
      throw new Error("broken");
    };
    await expect(compose({ ...replacing, buildApprovalPayload: broken })).rejects.toThrow("broken");
  });

  it("calls things by their names, also where an action words its card with ids", async () => {
    const input = { vaultId: "vault-1", projectId: 3, scope: { datastoreIds: ["7", "8"] }, count: 3 };
    expect((await compose({}, input)).inputSummary).toEqual([
      { label: "Vault", value: "Home" },
      { label: "Project", value: "Garden" },
      { label: "Scope: sources", value: "Diary, 8" },
      { label: "Count", value: "3" },
    ]);
    const inputSummary = [
      { label: "Thread", value: "5e0d-11" },
      { label: "Vault", value: "Home (vault-1)" },
      { label: "Updated datastore", value: "4f1c-9a" },
      // Somebody's source may be called so.
      { label: "Source", value: "7" },
    ];
    const worded = { action: "Open", affects: "4f1c-9a/a.md", inputSummary };
    expect(await compose({ buildApprovalPayload: () => worded })).toMatchObject({
      affects: "Letters/a.md",
      inputSummary: [
        { label: "Conversation", value: "Plans" },
        { label: "Vault", value: "Home" },
        { label: "Updated source", value: "Letters" },
        { label: "Source", value: "7" },
      ],
    });
  });

  it.each([
    () => "Tidy" as never,
    () => null as never,
    () => [] as never,
    () => {
      throw new Error("broken");
    },
  ])("shows a plain card instead of a broken one, except to developers", async (buildApprovalPayload) => {
    await expect(compose({ buildApprovalPayload })).resolves.toMatchObject({ action: "Echo" });
    vi.stubEnv("NODE_ENV", "development");
    await expect(compose({ buildApprovalPayload })).rejects.toThrow();
  });
});
