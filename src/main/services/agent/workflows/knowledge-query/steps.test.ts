import { expect, it } from "vitest";
import { formatResultsStep } from "./format-results-step.ts";
import { loadSchemaContextStep } from "./load-schema-context-step.ts";
import { normalizeUserQuery } from "./normalize-user-query.ts";
import { parseQueryScopeStep } from "./parse-query-scope-step.ts";

it.each([
  ["  notes \n w/o  pictures?!? ", "notes without pictures?"],
  ["Re: the w/ill, W/ Ada b/c... of btwn", "regarding the w/ill, with Ada because. of btwn"],
])("cleans the question %j", (question, cleaned) => {
  expect(normalizeUserQuery(question)).toBe(cleaned);
});

it("turns each part of a scope into a condition", async () => {
  const parse = (scopeParams: object) => parseQueryScopeStep.execute({ userQuery: "a", scopeParams }, {});
  const timeRange = { start: 0, end: 86_400_000, field: "mtime" };
  const lists = { datastoreIds: [1, "2"], datasourceIds: [3], tagIds: [4], structureTypes: ["list"] };
  const [from, to] = [0, 86_400_000].map((time) => new Date(time).toLocaleDateString());
  expect(await parse({ ...lists, timeRange, searchIds: ["5"] })).toMatchObject({
    whereClauseParts: [
      { clause: "block.datastore IN (?, ?)", params: [1, "2"] },
      { clause: "datastore.datasource IN (?)", params: [3] },
      { clause: "tag_item_block.tag_id IN (?)", params: [4] },
      {
        clause: "block.mtime BETWEEN ? AND ? AND nullif(block.mtime, 0) IS NOT NULL",
        params: [0, 86_400_000],
      },
      { clause: "block.structure_type IN (?)", params: ["list"] },
    ],
    scopeDescription: `Scoped to: 2 datastore(s), 1 datasource(s), 1 tag(s), mtime from ${from} to ${to}, 1 structure type(s), 1 saved search(es) (pending execution)`,
    hasScope: true,
  });
  expect(await parse({ searchIds: ["5"] })).toMatchObject({
    hasScope: false,
    scopeDescription: "No scope restrictions (searching all blocks)",
  });
});

it("tells of times only when the question is about them", async () => {
  const hintsFor = async (userQuery: string) => {
    const scope = { whereClauseParts: [], scopeDescription: "", hasScope: false };
    const question = loadSchemaContextStep.inputSchema.parse({ userQuery, ...scope });
    const loaded = await loadSchemaContextStep.execute(question, {});
    return (loaded as { schemaContext: { hints: string[] } }).schemaContext.hints;
  };
  expect((await hintsFor("Latest notes")).at(-1)).toContain("Time filter example: ");
  expect((await hintsFor("All notes")).join()).not.toContain("Time filter example: ");
});

it("tells whoever answers that a long text is only a part, and so is a list that nobody has counted", async () => {
  const rows = ["The rent is 900.", "So be it. ".repeat(60)].map((content) => ({ content }));
  const results = formatResultsStep.inputSchema.parse({
    userQuery: "What is the rent?",
    success: true,
    rows,
    totalCount: 2,
    goesOn: true,
    executionTimeMs: 1,
    executedQuery: "",
    explanation: "",
    warnings: [],
    confidence: 1,
    confidenceLevel: "high",
    confidenceReason: "",
  });
  const { formattedContext } = (await formatResultsStep.execute(results, {})) as { formattedContext: string };
  expect(formattedContext).toMatch(
    /900\.\nSource.*So be it\. \n\n\[Only a part stands here\.\]\nSource.*---\n\n\[Only a part stands here\.\]$/s,
  );
});
