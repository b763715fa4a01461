/*
 * Pins down how describeQuestion turns a request into a title, facts and warnings, and when
 * canAllowForGood offers a lasting permission. A helper builds a complete pending approval, and
 * the cases override just the fields they are about. The expected texts are exact, so a change of
 * wording in the described module, or in the helpers it calls, shows up here.
 */
import { describe, expect, it, vi } from "vitest";
import type { AgentSettings } from "../../../../shared/agent/agent-settings.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import type { Tool } from "../agents/describe-tool.ts";

// Whoever knows the services can also ask them.
vi.stubGlobal("window", {});
/**
 * Has to be a dynamic import after the stub: static imports are evaluated before the body of the
 * module, when there would be no window yet.
 */
const { canAllowForGood, describeQuestion } = await import("./describe-question.ts");

const actor = { contextId: "run-1", actorId: "agent-1", actorType: "agent" } as const;
/**
 * The overrides are spread last and replace whole fields, so passing metadata: {} removes the
 * actionId instead of merging with it.
 */
const question = (details: Partial<HITLRequest>): HITLRequest => ({
  id: "1",
  executionId: "run-1",
  type: "approval",
  status: "pending",
  createdAt: 1,
  requestedBy: actor,
  respondTo: { ...actor, actorType: "user" },
  title: "Delete Datastore",
  description: "Permanently delete a datastore with all its blocks",
  metadata: { actionId: "datastore.delete" },
  ...details,
});

describe("describeQuestion", () => {
  // No tools are passed, so the title comes from the plain-name fallback, which turns "Datastore"
  // into "source". Destructive sets isGrave, and irreversible matches neither undo case and
  // reaches the final return.
  it("says what would be done with what, and that it can't be undone", () => {
    const approvalData = {
      action: "Delete Datastore",
      affects: "Letters",
      sideEffectClass: "destructive",
      reversibility: "irreversible",
      inputSummary: [{ label: "Delete files", value: "yes" }],
    } as const;
    expect(describeQuestion(question({ approvalData }))).toEqual({
      title: "Delete source",
      explanation: "Permanently delete a source with all its entries",
      facts: [
        { label: "Concerns", value: "Letters" },
        { label: "Delete files", value: "yes" },
      ],
      consequence: "This can’t be undone.",
      isGrave: true,
      isVague: false,
    });
  });

  // The human readable label is dropped because it contradicts the cron expression, which is
  // described instead. The time zone stays, as only the value "local" is left out.
  it("goes by a schedule itself, and not by what its asker calls it", () => {
    const inputSummary = [
      { label: "Schedule: cron expression", value: "* * * * *" },
      { label: "Schedule: timezone", value: "UTC" },
      { label: "Schedule: human readable", value: "Once a year" },
    ];
    const approvalData = { action: "Schedule Imports", inputSummary };
    expect(describeQuestion(question({ approvalData })).facts).toEqual([
      { label: "When", value: "Every minute" },
      { label: "Time zone", value: "UTC" },
    ]);
  });

  // The tool is found by the actionId in the helper's metadata, and its words win over both the
  // request's title and its summary. "Scope: all" disappears because the fact about what is
  // concerned already says it.
  it("says what is forgotten in the words of the window", () => {
    const approvalData = {
      action: "Clear agent memory",
      summary: "Permanently remove every stored memory.",
      affects: "All agent threads in the active vault",
      inputSummary: [{ label: "Scope", value: "all" }],
    };
    const forPeople = { name: "Forget what was said", purpose: "Forget all of it" };
    const tools = [{ id: "datastore.delete", forPeople }] as Tool[];
    expect(describeQuestion(question({ approvalData }), tools)).toMatchObject({
      title: forPeople.name,
      explanation: forPeople.purpose,
      facts: [{ label: "Concerns", value: "All conversations in this vault" }],
    });
  });

  // The destination pattern drops the repeated "openai:" before the model id is looked up, and the
  // price pattern picks "$0.02" out of the sentence. Both facts also change their label.
  it("names who gets the texts of entries, and the price", () => {
    const approvalData = {
      action: "Translate Block",
      affects: "2 block(s) → openai (openai:gpt-5.4-mini)",
      impact: "Network egress to openai; estimated cost ~$0.02.",
    };
    expect(describeQuestion(question({ approvalData })).facts).toEqual([
      { label: "Goes to", value: "OpenAI (GPT-5.4 mini)" },
      { label: "Cost", value: "about $0.02" },
    ]);
  });

  // Empty metadata means there is no actionId, so the texts go through inPlainWords: the stock
  // sentence is cut off, and the numbering is kept from the title.
  it("leaves out what assistants outside say without saying anything", () => {
    const description = "The external runtime requested user input before continuing.\n\nWhich bed?";
    const asked = { title: "External runtime question 1 of 2", description, metadata: {} };
    expect(describeQuestion(question(asked))).toMatchObject({
      title: "Question 1 of 2",
      explanation: "Which bed?",
    });
  });

  // Two separate paths lead to the warning: approval data that yields no facts, and an action
  // without any approval data.
  it("warns of an approval that names nothing, or has lost its card", () => {
    const approvalData = { action: "Delete Datastore", sideEffectClass: "write" } as const;
    expect(describeQuestion(question({ approvalData }))).toMatchObject({ facts: [], isVague: true });
    expect(describeQuestion(question({}))).toMatchObject({ facts: [], isVague: true });
  });

  // Read access would normally say that nothing changes, but a stated impact suppresses that.
  // toEqual ignores undefined properties, so the missing consequence need not be listed.
  it("doesn't play down what changes nothing here but has an effect elsewhere", () => {
    const approvalData = { action: "Grade", sideEffectClass: "read", impact: "OpenAI reads it." } as const;
    const { facts, consequence } = describeQuestion(question({ approvalData }));
    expect({ facts, consequence }).toEqual({ facts: [{ label: "Effect", value: "OpenAI reads it." }] });
  });

  // 0.004 lies below one cent and becomes "less than $0.01" instead of being rounded to zero; low
  // confidence adds the last words.
  it("tells the cost of what costs money, and how sure that is", () => {
    const costPreviewData = { actionId: "a.b", runTotalEstimate: 0.004, confidence: "low" } as const;
    expect(describeQuestion(question({ costPreviewData })).facts).toEqual([
      { label: "Cost", value: "less than $0.01, as a rough guess" },
    ]);
  });
});

// The first expectation meets all the conditions, and the others break one each: the agent's kind,
// the type of question, where the request comes from, or the tool's own permission.
it("Only what would spare a project's agent the same question can be allowed for good", () => {
  const agents = (kind: AgentSettings["kind"]) => [{ id: "agent-1", kind }] as AgentSettings[];
  const tools = [
    { id: "datastore.delete", canBeAllowedForGood: true },
    { id: "vault.reparseBlocks", canBeAllowedForGood: false },
  ] as Tool[];
  const isOffered = (details: Partial<HITLRequest>, kind: AgentSettings["kind"] = "project") =>
    canAllowForGood(question(details), agents(kind), tools);
  expect(isOffered({})).toBe(true);
  expect(isOffered({}, "own")).toBe(false);
  expect(isOffered({}, "connection")).toBe(false);
  expect(isOffered({ type: "plan-preview" })).toBe(false);
  expect(isOffered({ metadata: { actionId: "datastore.delete", isFromOutside: true } })).toBe(false);
  expect(isOffered({ metadata: { actionId: "vault.reparseBlocks" } })).toBe(false);
});
