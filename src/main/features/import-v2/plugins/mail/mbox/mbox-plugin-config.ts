import { z } from "zod";
import type { PluginInput } from "../../../framework/plugin-context.ts";

const MboxPluginConfigSchema = z.looseObject({
  /** Where the archive lies when no file or folder was chosen. */
  mboxFilePath: z.string().min(1).optional(),
  datastorePath: z.string().min(1).optional(),
});

export function parsePluginConfig({ importInput }: PluginInput): z.infer<typeof MboxPluginConfigSchema> {
  const { data, error } = MboxPluginConfigSchema.safeParse(importInput.pluginConfig ?? {});
  if (data) return data;
  throw new Error(`Invalid mbox plugin config: ${error?.issues[0]?.message}`, { cause: error });
}
