/*
 * Shows the export side of one source: its runs, a button that asks for a new export, and its
 * export schedules. Runs come from the exportRuns store and schedules from the tasks query, and
 * both are narrowed to this source in the open vault. The button starts nothing itself. It puts
 * the source into exportRequest, which opens the export dialog.
 */
import { FolderOutput } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { Section } from "../primitives/section.tsx";
import { useVault } from "../queries/vault-context.ts";
import { exportedGuidOf, isExport, vaultIdOf } from "../settings/schedules/scheduled-source.ts";
import { TaskRow } from "../settings/schedules/task-row.tsx";
import { useTasks } from "../settings/schedules/tasks.ts";
import { exportRequest } from "./export-request.ts";
import { ExportRow } from "./export-row.tsx";
import { isOfSource } from "./export-run.ts";
import { exportRuns } from "./export-runs.ts";

/** How a source leaves the vault as files: now, regularly, and how that went last. */
export function SourceExport({ datastore }: { readonly datastore: UiDatastore }) {
  const { id: vaultId } = useVault();
  // A schedule that names no vault counts as one of the open vault. Until the tasks are loaded
  // this is undefined, and no rows are drawn.
  const tasks = useTasks().data?.filter(
    (task) =>
      isExport(task) && exportedGuidOf(task) === datastore.guid && (vaultIdOf(task) ?? vaultId) === vaultId,
  );
  const runs = useStore(exportRuns).filter((run) => run.vaultId === vaultId && isOfSource(run, datastore));
  // The first run stays whatever its state, later ones only while they run: of done, running,
  // failed, the first two are shown.
  const shown = runs.filter(({ state }, index) => index === 0 || state === "running");
  return (
    <Section title="Export">
      {shown.length > 0 ? (
        <ul className="mb-3 flex flex-col gap-4">
          {shown.map((run) => (
            <ExportRow
              key={run.id}
              run={run}
              title={run.state === "running" ? "This export" : "Last export"}
            />
          ))}
        </ul>
      ) : (
        <p className="mb-3 text-text-secondary">
          Take all of it along as files that other programs can read.
        </p>
      )}
      <Button icon={FolderOutput} onClick={() => exportRequest.set({ datastore })}>
        Export
      </Button>
      <div className="mt-5 flex flex-col gap-4 empty:hidden">
        {tasks?.map((task) => (
          <TaskRow key={task.id} task={task} name={task.name} />
        ))}
      </div>
    </Section>
  );
}
