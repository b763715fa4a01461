import { NOTHING_READS_ON } from "../../../../vault-query/reading/tell-part.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import type { FindReadsOn } from "./shorten-tool-results.ts";

/** What has tools give less at a time, or go on from a place. */
const WAYS = { limit: "a smaller limit", offset: "a later offset" };

/** The tool that has answered can read on if it gives less at a time. One that has changed something isn't called again. */
export function readOnByLess(catalog: Pick<ToolCatalogIndex, "getByProviderName">): FindReadsOn {
  return (toolName) => {
    const tool = catalog.getByProviderName(toolName);
    if (tool?.sideEffectClass !== "read") return NOTHING_READS_ON;
    const [, input] =
      Object.entries(WAYS).find(([way]) => tool.parameters.some(({ name }) => name === way)) ?? [];
    return input ? { tool: tool.actionId, input } : NOTHING_READS_ON;
  };
}
