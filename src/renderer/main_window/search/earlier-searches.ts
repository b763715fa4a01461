import { useQuery } from "@tanstack/react-query";
import { SearchIpcChannel } from "../../../../shared/channels/sessions.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { forgetSearchedWords } from "../routing/kept-addresses.ts";
import type { SearchParams } from "./search-route.ts";

export interface EarlierSearch {
  readonly text: string;
  /** How it was narrowed. */
  readonly params: SearchParams;
  /** Milliseconds since the epoch. */
  readonly time: number;
}

/** What was searched for between two starts of the application, the latest first. */
export interface EarlierSession {
  readonly id: string | null;
  readonly searches: readonly EarlierSearch[];
}

const NARROWED = "narrowed";
const NARROWING: readonly (keyof SearchParams)[] = ["source", "from", "to"];
const NONE: readonly EarlierSession[] = [];
const LONGEST_KEPT = 2000;

const keyOf = (vaultId: string) => [QueryFamily.CONTENT, vaultId, "earlier-searches"];

/** The session that was searched in last comes first. */
export function useEarlierSessions(): readonly EarlierSession[] {
  const { id: vaultId } = useVault();
  const { data = NONE } = useQuery({
    queryKey: keyOf(vaultId),
    queryFn: async () => {
      const { sessions } = await ask(SearchIpcChannel.GET_EARLIER_SEARCHES, { vaultId });
      return sessions.map(
        ({ sessionId, searches }): EarlierSession => ({
          id: sessionId,
          searches: searches.map(({ query, context, timestamp }) => ({
            text: query,
            params:
              context.type === NARROWED ? Object.fromEntries(new URLSearchParams(context.id ?? "")) : {},
            time: timestamp,
          })),
        }),
      );
    },
  });
  return data;
}

/** Each text once, the latest first. */
export function listTexts(sessions: readonly EarlierSession[]): string[] {
  const texts = new Map<string, string>();
  for (const { text } of sessions.flatMap(({ searches }) => searches)) {
    if (!texts.has(text.toLowerCase())) texts.set(text.toLowerCase(), text);
  }
  return [...texts.values()];
}

/** To be called when somebody means a search, rather than for each letter. `openedId` is the block that it led to. */
export async function rememberSearch(
  vaultId: string,
  typed: string,
  params: SearchParams = {},
  openedId?: number,
): Promise<void> {
  const query = typed.trim().slice(0, LONGEST_KEPT);
  if (!query) return;
  const given = NARROWING.flatMap((name) => (params[name] ? [[name, params[name]]] : []));
  const context = { type: NARROWED, id: new URLSearchParams(given).toString() };
  try {
    const { searchId } = await ask(SearchIpcChannel.TRACK_SEARCH, {
      query,
      vaultId,
      ...(given.length > 0 && { context }),
    });
    if (openedId !== undefined) {
      await ask(SearchIpcChannel.TRACK_CLICK, {
        searchId,
        resultId: String(openedId),
        resultType: "block",
        position: 0,
      });
    }
    await queryClient.invalidateQueries({ queryKey: keyOf(vaultId) });
  } catch (error) {
    writeLog("warn", "A search will not be remembered", { error });
  }
}

/** Without a text or a session, all searches in the vault. */
export async function forgetSearches(
  vaultId: string,
  { text, sessionId }: { readonly text?: string; readonly sessionId?: string | null } = {},
): Promise<void> {
  await ask(SearchIpcChannel.FORGET_SEARCHES, { vaultId, query: text, sessionId });
  forgetSearchedWords(vaultId, text);
  await queryClient.invalidateQueries({ queryKey: keyOf(vaultId) });
}
