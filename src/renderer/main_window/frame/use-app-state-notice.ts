import { useEffect } from "react";
import type { AppStateSnapshot } from "../../../../shared/agent/app-state-snapshot.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { type Route, useRoute } from "../routing/route.ts";

/** Tells the assistant what the user has before them, so that "this" means something to it. */
export function useAppStateNotice(): void {
  const route = useRoute();
  useEffect(() => {
    ask(AgentIpcChannel.NOTE_APP_STATE, toAppState(route)).catch((error) =>
      writeLog("warn", "The assistant could not be told what the window shows", { error }),
    );
  }, [route]);
}

function toAppState({ path, parts, params }: Route): AppStateSnapshot {
  const [scope = "home", id, document] = parts;
  const readBlockId = scope === "browse" ? (params.at ?? document) : undefined;
  return {
    scope,
    routeName: path,
    selectedBlockIds: readBlockId ? [readBlockId] : [],
    ...(scope === "ask" && id && { activeThreadId: id }),
  };
}
