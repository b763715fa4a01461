/*
 * Checks what a model reads of a tool search that was carried out locally. The result holds a
 * score, reasons and diagnostics, of which only the tool's name may remain. The search tool comes
 * from the plan's modelTools alone, so the fallback to them is covered too.
 */
import { expect, it } from "vitest";
import { PORTABLE_TOOL_SEARCH, TOOL_SEARCH_TOOL_NAME } from "../../../tools/search/tool-search-tool.ts";
import { toToolMessage } from "./to-tool-message.ts";

it("tells a model which tools were found, without how", async () => {
  const call = { toolCallId: "1", toolName: TOOL_SEARCH_TOOL_NAME };
  const result = {
    loadedTools: [{ toolName: "collection_list", score: 7, reasons: ["tag"] }],
    diagnostics: { mutationIntentDemoted: ["vault.delete"] },
  };
  const message = await toToolMessage(
    [{ ...call, args: { query: "collections" } }],
    [{ ...call, result, durationMs: 1, error: null }],
    {
      strategy: "portable-local",
      metaToolNames: [TOOL_SEARCH_TOOL_NAME],
      modelTools: { [TOOL_SEARCH_TOOL_NAME]: PORTABLE_TOOL_SEARCH },
    },
    {},
  );
  expect(message.content).toEqual([
    { type: "tool-result", ...call, output: { type: "json", value: { found: ["collection_list"] } } },
  ]);
});
