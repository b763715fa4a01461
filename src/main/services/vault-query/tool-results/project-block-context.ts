import { z } from "zod";
import { type HasTool, tellPart } from "../reading/tell-part.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { byDocument, endExcerpts } from "./read-on-tools.ts";

const ToldBlockSchema = z.looseObject({ id: z.int(), excerpt: z.string() });
const ContextSchema = z.looseObject({
  block: ToldBlockSchema.nullable(),
  parent: ToldBlockSchema.nullable(),
  children: z.array(ToldBlockSchema),
  truncated: z.boolean().optional(),
});

export function projectBlockContext(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data } = ContextSchema.safeParse(result);
  if (!data) return undefined;
  const { truncated, ...context } = data;
  const { block, parent, children } = context;
  // All that lies in the block can be read at once.
  const rest =
    block && truncated
      ? tellPart("", { goesOn: true, readsOn: byDocument(hasTool, block.id) })
      : endExcerpts(
          [block, parent, ...children].filter((told) => told !== null),
          hasTool,
        );
  return projectEscapedResult({ ...context, ...(rest && { rest }) });
}
