import type { ApiClientOptions } from "grammy";
import { TerminalBotClientConfig } from "../bot/telegram-client.ts";
import type { BotIdentity } from "../terminal-external-deps.ts";

const TIMEOUT_SECONDS = 20;

/** Asks Telegram whose token this is. What it fails with doesn't name the token. */
export async function askBotIdentity(token: string, client?: ApiClientOptions): Promise<BotIdentity> {
  const { Api } = await import("grammy");
  try {
    const api = new Api(token, { ...TerminalBotClientConfig, timeoutSeconds: TIMEOUT_SECONDS, ...client });
    const { id, username } = await api.getMe();
    return { botId: id, username };
  } catch (error) {
    throw new Error(withoutToken(describe(error), token));
  }
}

function describe(thrown: unknown): string {
  const { message, error, cause = error } = thrown as Error & { readonly error?: unknown };
  const reason = (cause as Error | undefined)?.message;
  return (message || "Failed to validate token") + (reason ? ` (${reason})` : "");
}

/** Some failures quote the address, and the token is a part of it. */
const withoutToken = (text: string, token: string): string =>
  text.replaceAll(token, "[secret]").replaceAll(encodeURI(token), "[secret]");
