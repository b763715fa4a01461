/*
 * Gives its callers the Telegram bot's status from one shared query. Pushed events invalidate that
 * query, so a caller without an interval still follows the bot's turns.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { TerminalEvent, TerminalIpcChannel } from "../../../../../../shared/channels/terminal.ts";
import { ask } from "../../../bridge/ask.ts";
import { usePushed } from "../../../bridge/use-pushed.ts";

export const TERMINAL_STATUS = ["telegram-bot"];
/**
 * These events serve only as a signal: nothing is read from them, and the new state comes from
 * asking again.
 */
const TURNS = [
  TerminalEvent.CONNECTED,
  TerminalEvent.DISCONNECTED,
  TerminalEvent.ERROR,
  TerminalEvent.LINK_COMPLETED,
  TerminalEvent.SETUP_CLEANUP,
];

/** How the Telegram bot is. Who looks closely also learns at once when the network is lost. */
export function useTerminalStatus({ refetchInterval }: { refetchInterval?: number } = {}) {
  const queries = useQueryClient();
  usePushed(TURNS, () => void queries.invalidateQueries({ queryKey: TERMINAL_STATUS }));
  return useQuery({
    queryKey: TERMINAL_STATUS,
    queryFn: () => ask(TerminalIpcChannel.GET_STATUS),
    ...(refetchInterval !== undefined && { refetchInterval }),
  });
}
