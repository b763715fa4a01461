import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import { ask } from "../bridge/ask.ts";
import type { ChosenOptions } from "./import-options.tsx";
import type { FolderContents } from "./look-into-folder.ts";
import { useSettled } from "./use-settled.ts";

const TYPING_PAUSE_MS = 500;

export interface FolderToCount {
  readonly path: string;
  /** What it holds when nothing in particular is chosen. */
  readonly contents: FolderContents;
  /** What differs from the usual. */
  readonly options: ChosenOptions;
  /** The source that follows it already. */
  readonly datastoreGuid: string | undefined;
}

/** What an import brings that is done as chosen. Until that is counted, what was known before. */
export function useFolderContents({ path, contents, options, datastoreGuid }: FolderToCount): FolderContents {
  const given = Object.entries(options).filter(([, value]) => value !== null);
  const isUsual = given.length === 0;
  const request = useSettled(
    JSON.stringify({ path, datastoreId: datastoreGuid, ...Object.fromEntries(given) }),
    TYPING_PAUSE_MS,
  );
  const { data } = useQuery({
    queryKey: ["folder-contents", request],
    queryFn: async () => {
      const answer = await ask(V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, JSON.parse(request));
      return answer.ok ? (answer.preScan as FolderContents) : null;
    },
    enabled: !isUsual,
    placeholderData: keepPreviousData,
  });
  return (!isUsual && data) || contents;
}
