import { z } from "zod";
import { BROUGHT_BY_OTHERS } from "../../../../../../shared/imports/brought-by-others.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { DEFAULT_HASH_SIZE_THRESHOLD_BYTES } from "./walk/walk.ts";

/** What the import remembers of each entry until its end must fit into memory. */
export const DEFAULT_TRANSFORM_ENTRY_CEILING = 750_000;
/** A folder that becomes part of a project is in memory with all its blocks. */
export const WORKSPACE_REGION_ENTRY_CEILING = 100_000;

const choice = z.boolean().optional().catch(undefined);
const limit = z.int().positive().optional().catch(undefined);

const OptionsSchema = z.object({
  includeHidden: choice,
  treatPackageBundlesAsFolders: choice,
  userExcludes: z.array(z.string()).optional().catch(undefined),
  [BROUGHT_BY_OTHERS]: z.array(z.string()).catch([]),
  maxDepth: limit,
  entryCeiling: limit.transform((value) => value ?? DEFAULT_TRANSFORM_ENTRY_CEILING),
  regionEntryCeiling: limit.transform((value) => value ?? WORKSPACE_REGION_ENTRY_CEILING),
  hashSizeThresholdBytes: z.int().nonnegative().catch(DEFAULT_HASH_SIZE_THRESHOLD_BYTES),
});

export type FilesystemPluginOptions = z.infer<typeof OptionsSchema>;

/** What the request says of how to read the folder. What makes no sense counts as not said. */
export function resolvePluginOptions({
  pluginConfig = {},
}: Pick<ImportInput, "pluginConfig">): FilesystemPluginOptions {
  return OptionsSchema.parse(pluginConfig);
}
