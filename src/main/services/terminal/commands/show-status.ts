import type { CommandContext } from "./command-context.ts";
import { reply } from "./reply.ts";

const MINUTE_MS = 60_000;

export async function showStatus(context: CommandContext): Promise<void> {
  const { startedAt, totalMessageCount } = context.botState;
  const session = context.getSession();
  const lines = [
    "Bot Status",
    "",
    `Uptime: ${startedAt === null ? "not started" : describeUptime(Date.now() - startedAt)}`,
    `Model: ${(await findCurrentModel(context)) ?? "app default"}`,
    `Debug: ${session.debugMode ? "ON" : "OFF"}`,
    `Session messages: ${session.messageCount}`,
    `Total messages: ${totalMessageCount}`,
  ];
  await reply(context, lines.join("\n"));
}

/** The conversation's own model, else the one that holds for all that begin in a chat. */
export async function findCurrentModel({ deps, sessionKey }: CommandContext): Promise<string | undefined> {
  try {
    const ofThread = await deps.threads.findModel(sessionKey);
    return ofThread ?? (await deps.models.getConnectionDefaultModel?.()) ?? undefined;
  } catch {
    return undefined;
  }
}

function describeUptime(uptimeMs: number): string {
  const minutes = Math.floor(uptimeMs / MINUTE_MS);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (days > 0) return `${days}d ${hours % 24}h ${minutes % 60}m`;
  if (hours > 0) return `${hours}h ${minutes % 60}m`;
  return minutes > 0 ? `${minutes}m` : `${Math.floor(uptimeMs / 1_000)}s`;
}
