import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, sep } from "node:path";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.external-agent.claude");

/** The one that the instance names, or else the application's. */
export function chooseClaudeExecutable({ executablePath }: Pick<ProviderInstance, "executablePath">) {
  return executablePath && executablePath !== "claude" ? executablePath : locateClaudeExecutable();
}

/** The program that came with the application. Without an answer, the maker's library looks for one itself. */
export function locateClaudeExecutable(): string | undefined {
  const override = process.env.KESTRUNE_CLAUDE_EXECUTABLE;
  if (override) return override;
  const { platform, arch } = process;
  const packageName = `@anthropic-ai/claude-agent-sdk-${platform}-${arch}`;
  try {
    const folder = dirname(createRequire(import.meta.url).resolve(`${packageName}/package.json`));
    const path = join(leaveArchive(folder), platform === "win32" ? "claude.exe" : "claude");
    return existsSync(path) ? path : undefined;
  } catch (error) {
    logger.warn("Claude's program isn't installed", { packageName, error: messageOf(error) });
    return undefined;
  }
}

/** Nothing can be started from within the installed application's archive: its programs lie beside it. */
function leaveArchive(folder: string): string {
  return folder.replace(`${sep}app.asar${sep}`, `${sep}app.asar.unpacked${sep}`);
}
