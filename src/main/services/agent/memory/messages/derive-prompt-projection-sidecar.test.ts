import { expect, it } from "vitest";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import type { StepModelResponse } from "../journal/agent-step.ts";
import { derivePromptProjectionSidecar } from "./derive-prompt-projection-sidecar.ts";

const step = (promptProjection?: unknown) => ({
  modelResponse: {
    text: null,
    ...(promptProjection !== undefined && { promptProjection }),
  } as StepModelResponse,
});

const WARNING = { code: "token-budget", message: "Some sources were left out" };
const STEPS = [
  step({
    projectionVersion: "1",
    warnings: [],
    citationMap: buildCitationMap([{ blockId: 12, excerptHash: "secret" }, { blockId: 13 }]),
  }),
  step(),
  step({
    projectionVersion: "2",
    warnings: [WARNING],
    citationMap: { S2: { ...buildCitationMap([{ blockId: 1 }, { blockId: 14 }]).S2 }, S3: { blockId: 15 } },
  }),
];

it("keeps with an answer all sources that its run has read", () => {
  const sidecar = derivePromptProjectionSidecar(STEPS, "As said [S1] and [S2]", 3);
  expect(sidecar).toMatchObject({
    projectionVersion: "2",
    warnings: [WARNING],
    unvalidatedMentionCount: 3,
    citationMap: { S1: { blockId: "12" }, S2: { blockId: "14" } },
    validation: { valid: true, citedHandles: ["S1", "S2"], uncitedSources: [] },
  });
  expect(Object.keys(sidecar!.citationMap)).toEqual(["S1", "S2"]);
  expect(JSON.stringify(sidecar)).not.toContain("secret");
});

it("keeps the sources of an answer that also cites what nobody has read", () => {
  expect(derivePromptProjectionSidecar(STEPS, "See [S1] and [S9]")).toMatchObject({
    citationMap: { S1: { blockId: "12" } },
    validation: { valid: false, citedHandles: ["S1", "S9"], unknownHandles: ["S9"] },
  });
});

it.each([
  ["no run", []],
  ["a run that has read nothing", [step()]],
])("keeps nothing for %s", (_title, steps) => {
  expect(derivePromptProjectionSidecar(steps, "See [S9]")).toBeUndefined();
});
