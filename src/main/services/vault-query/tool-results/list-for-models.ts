import { isRecord } from "../../../../../shared/values.ts";
import { readOnBy, tellPart } from "../reading/tell-part.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { AnswerForModels } from "./projected-tool-result.ts";

/**
 * For answers that say by `truncated` or `nextOffset` that they have only a part: models also read which input gives them the
 * rest.
 */
export const listForModels = (actionId: string, input?: string): AnswerForModels => ({
  project: (result, hasTool) => {
    if (!isRecord(result)) return undefined;
    const { truncated, nextOffset } = result;
    const rest = tellPart("", {
      goesOn: truncated === true || nextOffset !== undefined,
      readsOn: readOnBy(hasTool, actionId, input ?? `offset ${nextOffset}`),
    });
    const projected = projectEscapedResult({ ...result, ...(rest && { rest }) });
    return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
  },
});
