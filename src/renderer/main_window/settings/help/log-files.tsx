/*
 * Shows how much room the log files take, and lets a person open their folder, delete them and
 * switch detailed messages on. One query gathers the three answers that the group needs, and both
 * mutations make it run again when they end. The two actions on files can also be started from the
 * command palette. Results of a deletion are told by notifications, not on the page.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { FolderOpen, Trash2 } from "lucide-react";
import { LOGGING_CHANNELS } from "../../../../../shared/channels/logging.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { LogCleanupConfig } from "../../../../main/core/logging/log-cleanup-service.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { openLogFolder } from "../../notifications/open-log-folder.ts";
import { useCommands } from "../../palette/commands.ts";
import { Button } from "../../primitives/button.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Switch } from "../../primitives/switch.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import { SettingGroup, SettingRow } from "../setting-list.tsx";

/**
 * The query and its refresh have to use the same key, or a change would leave old numbers on the
 * screen.
 */
const QUERY_KEY = ["logs"];

async function fetchLogs() {
  // The three requests run side by side, and one that fails fails the whole query, so the page has
  // either all of the answers or none. The statistics are asked for with the same everyFile
  // setting that deleteOldLogs sends.
  const [{ debugMode }, { config }, stats] = await Promise.all([
    ask(LOGGING_CHANNELS.GET_CONFIG),
    ask(LOGGING_CHANNELS.GET_CLEANUP_CONFIG),
    ask(LOGGING_CHANNELS.GET_CLEANUP_STATS, { config: { everyFile: true } }),
  ]);
  return { debugMode, config, stats };
}

export function LogFiles() {
  const queries = useQueryClient();
  // With a stale time of 0, coming back to the page asks anew, while numbers still in the cache
  // are shown until the answer is there.
  const { data: logs, error, refetch } = useQuery({ queryKey: QUERY_KEY, queryFn: fetchLogs, staleTime: 0 });
  const refresh = () => queries.invalidateQueries({ queryKey: QUERY_KEY });
  // It has no onError because deleteOldLogs catches its own failures and reports them.
  const deletion = useMutation({ mutationFn: deleteOldLogs, onSettled: refresh });
  // The promise of the refresh is handed back to the mutation, which stays pending until it ends.
  // So the switch shows the requested value until the real one has been fetched, and doesn't
  // flicker back in between.
  const debugMode = useMutation({
    mutationFn: (enabled: boolean) => ask(LOGGING_CHANNELS.SET_DEBUG_MODE, { enabled }),
    onSettled: refresh,
    onError: (error) => notify("error", `The setting could not be changed. ${explainBriefly(error)}`),
  });
  // The command and the button share one mutation, so the button is busy even when the deletion
  // was started from the palette.
  useCommands([
    { id: "open-logs", title: "Open the log folder", group: "Logs", icon: FolderOpen, run: openLogFolder },
    { id: "delete-logs", title: "Delete old log files", group: "Logs", icon: Trash2, run: deletion.mutate },
  ]);
  return (
    <SettingGroup
      title="Logs"
      description="Kestrune writes down what it does, so that problems can be found. Logs stay on this computer."
    >
      {error && !logs && <Problem what="The logs could not be examined." error={error} onRetry={refetch} />}
      {!logs && !error && <Skeleton className="h-40" />}
      {logs && (
        <SettingRow
          label="Log files"
          hint={`${countOf(logs.stats.totalLogFiles, "file")}, ${formatBytes(logs.stats.totalSizeBytes)}. ${describeRetention(logs.config)}`}
        >
          <Button icon={FolderOpen} onClick={openLogFolder}>
            Open folder
          </Button>
          <Button icon={Trash2} busy={deletion.isPending} onClick={() => deletion.mutate()}>
            Delete old files
          </Button>
        </SettingRow>
      )}
      {logs && (
        <div>
          <Switch
            label="Detailed messages in the terminal"
            hint="For those who start Kestrune from a terminal. It is off again after a restart."
            checked={debugMode.isPending ? debugMode.variables : logs.debugMode}
            onChange={debugMode.mutate}
          />
        </div>
      )}
    </SettingGroup>
  );
}

/**
 * The days are left unmentioned when the cleanup is off, whatever number the config holds. The 30
 * days are plain text and not read from the config, so they must be changed here by hand if that
 * limit changes.
 */
const describeRetention = ({ enabled, retentionDays }: LogCleanupConfig): string =>
  enabled
    ? `Files older than ${countOf(retentionDays, "day")} are deleted at each start, packed ones after 30 days at the latest.`
    : "They are never deleted.";

/** All but those that are still written. */
async function deleteOldLogs(): Promise<void> {
  try {
    // These values replace the stored ones for this call: the deletion works even when the cleanup
    // at start is switched off, and doesn't wait for the configured number of days.
    const config = { retentionDays: 0, enabled: true, everyFile: true };
    const { result } = await ask(LOGGING_CHANNELS.CLEANUP_LOGS, { config });
    const { filesDeleted, bytesFreed, errors } = result;
    const done = `Deleted ${countOf(filesDeleted, "log file")}, ${formatBytes(bytesFreed)}.`;
    // Errors are looked at before the count. With 0 files deleted and 2 errors, the person hears
    // that 2 could not be deleted, and not that there was nothing to delete.
    if (errors.length > 0)
      notify("warning", `${done} ${countOf(errors.length, "file")} could not be deleted.`);
    else if (filesDeleted === 0) notify("info", "There are only logs that are still being written.");
    else notify("success", done);
  } catch (error) {
    notify("error", `The log files could not be deleted. ${explainBriefly(error)}`);
  }
}
