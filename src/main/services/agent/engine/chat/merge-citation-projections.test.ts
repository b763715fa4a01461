import { expect, it } from "vitest";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import { mergeCitationProjections } from "./merge-citation-projections.ts";

const sourceOf = (blockId: number) => buildCitationMap([{ blockId }]);

it("gathers the sources of several results, each handle as it was first given", () => {
  const warning = { code: "cut", message: "Some texts were shortened" };
  const merged = mergeCitationProjections([
    { privateMeta: { citationMap: sourceOf(1), projectionVersion: "1", warnings: [warning, "odd"] } },
    { privateMeta: { citationMap: { S9: "no source" }, projectionVersion: 3 } },
    {},
    { privateMeta: { citationMap: { ...sourceOf(2), N1: { ...sourceOf(3).S1, sourceHandle: "N1" } } } },
    { privateMeta: { projectionVersion: "2" } },
  ]);
  expect(merged).toMatchObject({
    citationMap: { S1: { blockId: "1" }, N1: { blockId: "3" } },
    projectionVersion: "2",
    warnings: [warning],
  });
  expect(Object.keys(merged?.citationMap ?? {})).toHaveLength(2);
  expect(mergeCitationProjections([{ privateMeta: { projectionVersion: "1" } }])).toBeUndefined();
});
