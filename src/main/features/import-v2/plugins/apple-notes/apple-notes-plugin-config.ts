import { basename, join } from "node:path";
import { z } from "zod";
import type { PluginInput } from "../../framework/plugin-context.ts";

const Config = z.object({
  /** The database when the source is no file. */
  databasePath: z.string().optional().catch(undefined),
  /** Whether to read the backup of an iPhone. */
  backup: z.literal(true).optional().catch(undefined),
  /** The `Manifest.db` of that backup. */
  manifestDbPath: z.string().catch(""),
  includeDeleted: z.boolean().catch(false),
  includeLocked: z.boolean().catch(true),
  includeAttachments: z.boolean().catch(true),
  preserveFormatting: z.boolean().catch(true),
  copyAttachmentFiles: z.boolean().catch(true),
  /** Whether the picture that Notes keeps of a drawing or scan may stand in for a file that is missing. */
  includeFallbackImages: z.boolean().catch(true),
  /** In bytes. Without it, files of any size are kept. */
  attachmentSizeLimit: z.number().positive().optional().catch(undefined),
});

export type AppleNotesPluginConfig = z.infer<typeof Config>;

/** A chosen `Manifest.db` stands for the backup that it belongs to. */
export function readPluginConfig({ importInput }: PluginInput): AppleNotesPluginConfig {
  const { source, pluginConfig } = importInput;
  const config = Config.parse(pluginConfig ?? {});
  const chosen = source.type === "file" ? source.path : config.databasePath;
  if (config.backup || !chosen || basename(chosen) !== "Manifest.db") return config;
  return { ...config, backup: true, manifestDbPath: chosen };
}

const NO_HOME =
  "Cannot determine default Apple Notes database path: HOME environment variable is not set. " +
  "Please provide databasePath explicitly in plugin configuration.";

/** Where a Mac keeps its notes. */
export function getDefaultNotesDbPath(): string {
  const home = process.env.HOME;
  if (!home) throw new Error(NO_HOME);
  return join(home, "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite");
}
