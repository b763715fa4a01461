import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import type { PluginInput } from "../../framework/plugin-context.ts";

const Config = z.object({
  importMode: z.enum(["direct-database", "iphone-backup"]).optional(),
  /** The database of a Mac. */
  iMessageDbPath: z.string().optional(),
  iMessageBackupPath: z.string().optional(),
  /** Whether to read the address book too, and name people after it. */
  enableContactMatching: z.boolean().optional(),
  /** How older requests ask for a backup. */
  backup: z.unknown().optional(),
  /** The older name of `iMessageDbPath`. */
  databasePath: z.string().optional(),
});

export type IMessagePluginConfig = z.infer<typeof Config>;
export type IMessageImportMode = NonNullable<IMessagePluginConfig["importMode"]>;

export const isIMessagePluginConfig = (value: unknown): value is IMessagePluginConfig =>
  Config.safeParse(value).success;

export function resolveIMessageImportMode(config: IMessagePluginConfig | undefined): IMessageImportMode {
  if (config?.importMode) return config.importMode;
  return config?.backup || config?.iMessageBackupPath ? "iphone-backup" : "direct-database";
}

/** The settings of an import. A folder that was merely chosen is a backup, or the one in which a Mac keeps messages. */
export function readPluginConfig({ importInput }: PluginInput): IMessagePluginConfig {
  const { source, pluginConfig = {} } = importInput;
  const config = isIMessagePluginConfig(pluginConfig) ? pluginConfig : {};
  if (config.iMessageBackupPath) return config;
  const chosen = source.type === "directory" ? source.path : (config.iMessageDbPath ?? config.databasePath);
  const folder = chosen && expandHome(chosen);
  if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return config;
  const database = join(folder, "chat.db");
  return existsSync(database)
    ? { ...config, importMode: "direct-database", iMessageDbPath: database }
    : { ...config, importMode: "iphone-backup", iMessageBackupPath: folder };
}

/** The path of the Mac's own database, unless another one was named or chosen. */
export function resolveDatabasePath(
  { iMessageDbPath, databasePath }: IMessagePluginConfig,
  input: PluginInput,
) {
  const { source } = input.importInput;
  const named = iMessageDbPath ?? databasePath ?? (source.type === "file" ? source.path : undefined);
  return named ? expandHome(named) : join(homedir(), "Library/Messages/chat.db");
}

export const expandHome = (path: string): string => path.replace(/^~(?=$|[/\\])/, homedir());
