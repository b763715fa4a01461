/*
 * Shows background work: the active jobs on top, and below them a paged timeline of what was done.
 * useTasks reads operations page by page, and TaskHistory drops those that are under way elsewhere
 * and turns the rest into happenings. It merges in ended jobs, text jobs and exports, which come
 * from queries and stores of their own. One useMemo does all of this, so whatever it reads has to
 * be among its dependencies, and Timeline draws the result.
 */
import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import { ListChecks } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import type { EVENT_STORE } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { useAgents } from "../agents/use-agents.ts";
import { useStore } from "../bridge/store.ts";
import { describeExportEnd, tellExportEnd, toExportEnd } from "../exports/describe-export-end.ts";
import { exportRuns } from "../exports/export-runs.ts";
import { formatDuration } from "../formats/times.ts";
import { explainMishap } from "../imports/describe-end.ts";
import { toRun } from "../imports/earlier-imports.ts";
import { useLatestScan } from "../imports/found-sources/use-scan.ts";
import { runStore } from "../imports/import-runs.ts";
import { listActive } from "../imports/list-runs.ts";
import { nameOfPath } from "../imports/recognise-export.ts";
import type { ImportRuns } from "../imports/reduce-runs.ts";
import { Badge, type Tone } from "../primitives/badge.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Problem } from "../problems/problem.tsx";
import { useAccount } from "../queries/account.ts";
import { useDatastores } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import { useVaults } from "../queries/vaults.ts";
import { placeOfAbout } from "../reading/place-of-block.ts";
import { goTo, hrefTo } from "../routing/route.ts";
import { useLockedTasks } from "../settings/schedules/tasks.ts";
import { useTaskNames } from "../settings/schedules/use-task-names.ts";
import { describeEndedExport, STATUS_OF_EXPORT } from "./describe-ended-export.ts";
import { describeTask } from "./describe-task.ts";
import { ActiveJobs } from "./jobs/active-jobs.tsx";
import { JOB_KINDS } from "./jobs/describe-job.ts";
import { describeTextJob, isUnderWay } from "./jobs/describe-text-job.ts";
import { isActiveJob, type Job } from "./jobs/job.ts";
import { useTextJobs } from "./jobs/text-jobs.tsx";
import { useJobs } from "./jobs/use-jobs.ts";
import { type Happening, Timeline } from "./timeline.tsx";
import { TimelineSkeleton } from "./timeline-skeleton.tsx";

/**
 * Only the type of the constant is imported, so the compiler checks this literal against it
 * without the module being loaded here.
 */
const DATABASE: typeof EVENT_STORE = "eventstore";
const PAGE_SIZE = 100;
const CHECK_INTERVAL_MS = 3_000;

/**
 * Operations of these types link to their import's page, and explainMishap accounts for their
 * failures.
 */
const IMPORT_TYPES: readonly string[] = ["import", "update", "reparse"];

/**
 * A state without an entry, such as "completed", gets no badge.
 */
const BADGES: Readonly<Record<string, readonly [label: string, tone: Tone]>> = {
  running: ["Running", "info"],
  failed: ["Failed", "danger"],
  interrupted: ["Interrupted", "warning"],
  cancelled: ["Cancelled", "neutral"],
};

/** Which tasks are shown, as the address says it. */
export interface TaskFilters {
  /**
   * The query compares it with an operation's status, and TaskHistory with the states of jobs,
   * text jobs and exports.
   */
  readonly state?: string;
  /** "everywhere": also those of other vaults and of none. */
  readonly where?: string;
}

/** What the application does or did in the background, page by page. */
function useTasks({ state, where }: TaskFilters) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "tasks", state, where],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) =>
      queryRows({
        database: DATABASE,
        entity: "eventstore-operations",
        filters: [
          // A task of the inbox tells what became of the file.
          { field: "isLeftToInbox", operator: "eq", value: false },
          ...(state ? [{ field: "status", operator: "eq", value: state }] : []),
          ...(where === "everywhere" ? [] : [{ field: "vaultId", operator: "eq", value: vaultId }]),
        ],
        sorts: [{ field: "startedAt", direction: "desc" }],
        pagination: { limit: PAGE_SIZE, offset },
      }),
    // The offset counts whole pages: after three of them the next begins at 300. Tasks that begin
    // in between shift the rows, so two pages can hold the same one.
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
    staleTime: 0,
    // Here state is that of the query, not the filter. While a loaded page holds a running task,
    // all loaded pages are read again every 3 seconds; otherwise this interval rests.
    refetchInterval: ({ state }) =>
      state.data?.pages.some(({ data }) => data.some((task) => task.status === "running"))
        ? CHECK_INTERVAL_MS
        : false,
  });
}

/** What is being worked on, above all that was done. */
export const Tasks = ({ filters }: { filters: TaskFilters }) => (
  <div className="flex h-full flex-col">
    {(!filters.state || filters.state === "running") && <ActiveJobs />}
    <div className="min-h-0 flex-1">
      <TaskHistory filters={filters} />
    </div>
  </div>
);

/**
 * Only the tasks hold up the display. The other queries may still be without data: their entries
 * are then missing and names fall back, until an answer makes the memo run again.
 */
function TaskHistory({ filters }: { filters: TaskFilters }) {
  const { id: vaultId } = useVault();
  const tasks = useTasks(filters);
  const { data: jobs } = useJobs();
  const { data: textJobs } = useTextJobs();
  const { data: latestScan } = useLatestScan();
  const { data: datastores } = useDatastores();
  const { data: vaults } = useVaults(useAccount().user.id);
  const runs = useStore(runStore);
  const exports = useStore(exportRuns);
  const scheduledNames = useTaskNames();
  const lockedTasks = useLockedTasks();
  const { data: agents } = useAgents();
  // Stands for the vault and the filters together. As the key it gives each combination a fresh
  // Timeline, and as the place it keeps their scroll offsets apart.
  const place = JSON.stringify([vaultId, "tasks", filters]);
  const happenings = useMemo(() => {
    // A task that began between two pages moves the last of one to the next.
    const operations = new Map(
      tasks.data?.pages.flatMap(({ data }) => data).map((operation) => [operation._id, operation]),
    );
    const active = listActive(runs);
    const comingIn = active.flatMap(({ isFromInbox, source }) =>
      isFromInbox && source ? nameOfPath(source) : [],
    );
    // Matches an operation with work in progress: an active import by its id, a running inbox
    // operation by the file name in its summary, and a running export by its id. Once that work is
    // no longer active, the operation is let through to the history.
    const isAbove = ({ _id, operationType, status, summary }: UiOperation) =>
      active.some(({ importId }) => importId === _id) ||
      (operationType === "inbox.run" && status === "running" && comingIn.includes(summary ?? "")) ||
      exports.some(({ id, state }) => id === _id && state === "running");
    const done = [...operations.values()].filter((operation) => !isAbove(operation));
    // Later entries win in a Map, so an agent's name replaces a scheduled one under the same id.
    const names = new Map([...scheduledNames, ...(agents ?? []).map(({ id, name }) => [id, name] as const)]);
    // A happening of another vault, or of none, loses its link. If the vault is found, its name is
    // added, as in "Update · in “Work”".
    const nameVault = (happening: Happening, ofVault: string | null): Happening => {
      if (ofVault === vaultId) return happening;
      const vault = vaults?.find(({ id }) => id === ofVault);
      const text = [happening.text, vault && `in “${vault.name}”`].filter(Boolean).join(" · ");
      return { ...happening, text, href: undefined };
    };
    // The query sorts by start, latest first, and a Map keeps the order of insertion, so the last
    // entry here is the oldest one loaded. The limit below relies on that.
    const told = done.map((operation) => nameVault(toHappening(operation, runs, names), operation.vaultId));
    // Older ones come with their page.
    const since = tasks.hasNextPage ? (told.at(-1)?.time ?? 0) : 0;
    const isChosen = (state: string) => !filters.state || state === filters.state;
    // These lists do not come in pages, so they are cut at the oldest operation loaded. If that
    // began at 5000 and more pages follow, a job from 4000 is held back; with the last page the
    // limit is 0 and it appears. An interrupted text job is found under the filter "failed", yet
    // keeps the badge "Interrupted".
    const ended = [
      ...(jobs ?? [])
        .filter((job) => !isActiveJob(job) && isChosen(job.status))
        .map((job) => describeEndedJob(job, datastores)),
      ...(textJobs ?? [])
        .filter((job) => !isUnderWay(job) && isChosen(job.state === "interrupted" ? "failed" : job.state))
        .map((job) => ({ ...describeTextJob(job, datastores), badge: toBadge(job.state) })),
      ...exports
        .filter(
          ({ isOfSeveral, state }) => isOfSeveral && state !== "running" && isChosen(STATUS_OF_EXPORT[state]),
        )
        .filter((run) => filters.where === "everywhere" || run.vaultId === vaultId)
        .map((run) => ({
          ...nameVault(describeEndedExport(run), run.vaultId),
          badge: toBadge(run.state, describeExportEnd(run).badge),
        })),
    ].filter(({ time }) => time >= since);
    // The merged array is a new one, so sorting it in place leaves told as it was. With nothing to
    // merge, the order of the query already holds.
    return ended.length === 0 ? told : [...told, ...ended].sort((one, other) => other.time - one.time);
  }, [
    tasks.data,
    tasks.hasNextPage,
    runs,
    exports,
    scheduledNames,
    agents,
    vaultId,
    vaults,
    jobs,
    textJobs,
    datastores,
    filters.state,
    filters.where,
  ]);

  // Checked before the missing data: a first read that failed has none either, and would show the
  // skeleton instead of the problem.
  if (tasks.isError) {
    return (
      <div className="max-w-2xl px-5 py-6">
        <Problem
          what="The tasks could not be read."
          error={tasks.error}
          onRetry={() => void tasks.refetch()}
        />
      </div>
    );
  }
  if (!tasks.data) return <TimelineSkeleton />;
  if (happenings.length === 0) {
    // Work that is under way but not in this list leaves the space blank, as "No tasks yet" would
    // be untrue then.
    const isBusy =
      listActive(runs).length + lockedTasks.length > 0 ||
      jobs?.some(isActiveJob) ||
      textJobs?.some(isUnderWay) ||
      latestScan?.status === "scanning";
    // Only the filter on the state counts here; "everywhere" alone still gives the unfiltered
    // message.
    return isBusy ? null : <NoTasks isFiltered={filters.state !== undefined} />;
  }
  // onMore does nothing while a page is on its way, so that one request does not start on top of
  // another.
  return (
    <Timeline
      key={place}
      label="Tasks"
      place={place}
      happenings={happenings}
      hasMore={tasks.hasNextPage}
      onMore={() => tasks.isFetchingNextPage || void tasks.fetchNextPage()}
    />
  );
}

/**
 * The default applies to undefined only: a badge that is passed in wins over the table, and
 * without one the state is looked up.
 */
function toBadge(state: string, badge = BADGES[state]): ReactNode {
  const [label, tone] = badge ?? [];
  return label && <Badge tone={tone}>{label}</Badge>;
}

function toHappening(
  operation: UiOperation,
  runs: ImportRuns,
  names: ReadonlyMap<string, string>,
): Happening {
  const { _id, operationType, startedAt, completedAt, datastoreId, datastoreName, duration } = operation;
  const { name, icon, details, reason } = describeTask(operation, names);
  // A reason takes the place of the status for the badge, the duration and the check for failure.
  // A task with the status "failed" and the reason "interrupted" is shown as "Interrupted".
  const state = operation.reason ?? operation.status;
  const isImport = IMPORT_TYPES.includes(operationType);
  const hasFailed = state === "failed" || state === "interrupted";
  const run = isImport ? runs.find(({ importId }) => importId === _id) : undefined;
  const exportEnd = operationType === "export" ? toExportEnd(operation) : undefined;
  // Prefers the run in the store; for an import that has none there, toRun builds one from the
  // operation.
  const mishap = isImport && hasFailed ? explainMishap(run ?? toRun(operation)) : undefined;
  const told = mishap
    ? []
    : [details, state === "completed" && duration !== null && formatDuration(duration)];
  // Empty parts are filtered out before joining, so text and note have no stray separators. In the
  // note, "$&" puts back the matched last character and adds a full stop: "Disk is full" becomes
  // "Disk is full.", while a text ending in "." or "?" stays. The sentence about closing appears
  // only when neither a mishap nor an export's end explains the interruption.
  return {
    key: _id,
    time: Number(startedAt ?? completedAt ?? 0),
    icon,
    subject: datastoreName ? nameSource(datastoreName) : name,
    text: [datastoreName && name, ...told].filter(Boolean).join(" · "),
    badge: toBadge(state, exportEnd && describeExportEnd(exportEnd).badge),
    note: [
      reason,
      exportEnd && tellExportEnd(exportEnd),
      // Not every message of the main part ends as a sentence.
      mishap?.reason.replace(/[^.?]$/, "$&.") ??
        (!exportEnd && state === "interrupted" && "Kestrune was closed before it was done."),
      mishap?.remains,
      operation.retryExhausted && "It is not tried again by itself.",
    ]
      .filter(Boolean)
      .join(" "),
    href: isImport ? hrefTo(`/imports/${_id}`) : datastoreId ? placeOfAbout(datastoreId) : undefined,
  };
}

/**
 * The job is placed by when it was created, as operations are by their start. Its duration runs
 * from there to the last update, and is told only if it completed.
 */
function describeEndedJob(job: Job, datastores: readonly UiDatastore[] = []): Happening {
  const { jobId, augmentationType, status, createdAt, updatedAt, datastoreGuid, failedTasks } = job;
  const { name, icon } = JOB_KINDS[augmentationType];
  const source = datastores.find(({ guid }) => guid === datastoreGuid);
  // Failed tasks do not rule out the status "completed". As that has no badge, the note is what
  // tells of them.
  const isIncomplete = status === "completed" && failedTasks > 0;
  return {
    key: jobId,
    time: createdAt,
    icon,
    subject: source?.name ?? name,
    text: [source && name, status === "completed" && formatDuration(updatedAt - createdAt)]
      .filter(Boolean)
      .join(" · "),
    badge: toBadge(status),
    ...(isIncomplete && { note: "Some of it could not be read." }),
    href: augmentationType === "embedding" ? hrefTo("/settings/meaning") : undefined,
  };
}

/**
 * Only a filtered list offers a way out: the button opens the tasks without a state.
 */
const NoTasks = ({ isFiltered }: { isFiltered: boolean }) => (
  <EmptyState
    icon={ListChecks}
    title={isFiltered ? "No such tasks" : "No tasks yet"}
    actions={
      isFiltered && <Button onClick={() => goTo("/activity", { show: "tasks" })}>Show all tasks</Button>
    }
  >
    {isFiltered
      ? "No task is or was in this state."
      : "What Kestrune does in the background is listed here, with what went wrong."}
  </EmptyState>
);
