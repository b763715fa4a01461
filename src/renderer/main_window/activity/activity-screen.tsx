import { ChartColumn, History as HistoryIcon, ListChecks } from "lucide-react";
import { useCommands } from "../palette/commands.ts";
import { Screen } from "../primitives/screen.tsx";
import { Segments } from "../primitives/segments.tsx";
import { Select, type SelectOption } from "../primitives/select.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { Questions } from "../questions/questions.tsx";
import { useQuestions } from "../questions/use-questions.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { CHANGES_BY_ASSISTANTS, REWINDS } from "./activity-filters.ts";
import { ACTIVITY_KINDS } from "./describe-activity.ts";
import { Growth, GrowthPeriod } from "./growth.tsx";
import { History } from "./history.tsx";
import { Tasks } from "./tasks.tsx";

/** Stands for no choice: the values of a select must not be empty. */
const ALL = "all";

const KINDS: readonly SelectOption[] = [
  { value: ALL, label: "Everything" },
  { value: CHANGES_BY_ASSISTANTS, label: "Changes by assistants" },
  ...Object.entries(ACTIVITY_KINDS).map(([value, { label }]) => ({ value, label })),
  { value: REWINDS, label: "Earlier states brought back" },
];
const PERIODS: readonly SelectOption[] = [
  { value: ALL, label: "At any time" },
  { value: "1", label: "Today" },
  { value: "7", label: "Last 7 days" },
  { value: "30", label: "Last 30 days" },
  { value: "365", label: "Last 12 months" },
];
const STATES: readonly SelectOption[] = [
  { value: ALL, label: "In any state" },
  { value: "running", label: "Running" },
  { value: "completed", label: "Completed" },
  { value: "failed", label: "Failed" },
  { value: "cancelled", label: "Cancelled" },
];
const PLACES: readonly SelectOption[] = [
  { value: ALL, label: "In this vault" },
  { value: "everywhere", label: "Everywhere" },
];

const VIEWS = ["history", "tasks", "questions", "growth"] as const;

/** What happened in the vault, how it has grown, and what Kestrune does in the background. */
export default function ActivityScreen() {
  const { params } = useRoute();
  const { data: datastores = [] } = useDatastores();
  const { total: questionCount = 0 } = useQuestions().data ?? {};
  const view = VIEWS.find((name) => name === params.show) ?? "history";
  const { kind, source, since, state, where } = params;
  const sources = [
    { value: ALL, label: "All sources" },
    ...datastores.map(({ _id, name }) => ({ value: String(_id), label: name })),
  ];
  const choose = (name: string) => (value: string) =>
    goTo("/activity", { ...params, [name]: value === ALL ? undefined : value }, { replace: true });
  useCommands([
    {
      id: "activity-history",
      title: "Show the vault's history",
      group: "Activity",
      icon: HistoryIcon,
      run: () => goTo("/activity"),
    },
    {
      id: "activity-tasks",
      title: "Show background tasks",
      group: "Activity",
      icon: ListChecks,
      run: () => goTo("/activity", { show: "tasks" }),
    },
    {
      id: "activity-growth",
      title: "Show how the vault has grown",
      group: "Activity",
      icon: ChartColumn,
      run: () => goTo("/activity", { show: "growth" }),
    },
  ]);
  return (
    <Screen
      title="Activity"
      width="full"
      aside={
        <Segments
          label="Show"
          value={view}
          options={[
            { value: "history", label: "History" },
            { value: "tasks", label: "Tasks" },
            { value: "questions", label: questionCount > 0 ? `Questions (${questionCount})` : "Questions" },
            { value: "growth", label: "Growth" },
          ]}
          onChange={(show) => goTo("/activity", { show: show === "history" ? undefined : show })}
        />
      }
      actions={
        <>
          {view === "growth" && <GrowthPeriod />}
          {view === "tasks" && (
            <>
              <Select label="State" value={state ?? ALL} options={STATES} onChange={choose("state")} />
              <Select label="Place" value={where ?? ALL} options={PLACES} onChange={choose("where")} />
            </>
          )}
          {view === "history" && (
            <>
              <Select label="Kind" value={kind ?? ALL} options={KINDS} onChange={choose("kind")} />
              <Select
                label="Source"
                value={source ?? ALL}
                options={sources}
                onChange={choose("source")}
                className="max-w-48"
              />
              <Select label="Time" value={since ?? ALL} options={PERIODS} onChange={choose("since")} />
            </>
          )}
        </>
      }
    >
      {view === "questions" && <Questions />}
      {view === "tasks" && <Tasks filters={{ state, where }} />}
      {view === "growth" && <Growth />}
      {view === "history" && <History filters={{ kind, source, since }} />}
    </Screen>
  );
}
