/*
 * Lets the user choose a format and a folder for the pending export request, then starts the
 * export or sets up a schedule for it. The subject is first turned into a plan, and that plan
 * decides which formats are offered, whether the imported files can be asked for and which files
 * are measured. Nothing can be submitted until both a plan and an output folder exist. Cancelling,
 * a successful start and a saved schedule all end by clearing the shared request, which takes the
 * dialog away.
 */
import { useQuery } from "@tanstack/react-query";
import { CalendarClock, FolderOutput } from "lucide-react";
import { useState } from "react";
import { ExportIpcChannel } from "../../../../shared/channels/export.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import { FORMAT_LABELS, type FormatChoice } from "../../../../shared/exports/export-format.ts";
import type { MeasuredFiles, MeasureFilesRequest } from "../../../../shared/exports/export-requests.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { ask } from "../bridge/ask.ts";
import { remembered } from "../bridge/remembered.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { Labelled } from "../primitives/field.tsx";
import { Select } from "../primitives/select.tsx";
import { useSubmission } from "../primitives/use-submission.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { presentTime, ScheduleDialog } from "../settings/schedules/schedule-dialog.tsx";
import { FolderField } from "../vaults/folder-field.tsx";
import { explainNoSource } from "./explain-no-source.ts";
import { FORMAT_DESCRIPTIONS, WITHOUT_FILES, WRITTEN_LOOSE } from "./export-formats.ts";
import { type ExportSubject, exportRequest } from "./export-request.ts";
import { type ExportPlan, planExport } from "./plan-export.ts";
import { type ChosenOutput, exportSeveral, scheduleExport, startExport } from "./start-export.ts";

/**
 * Caps the list of lacking files, so that a long one can't fill the dialog. The rest are summed up
 * in a single line.
 */
const MOST_NAMED = 5;
const FORMATS = Object.keys(FORMAT_DESCRIPTIONS) as FormatChoice[];

/** The dialog opens where the last one was left. */
const lastFolder = remembered<string>("export-folder", "");

/**
 * The dialog holds no open flag of its own: it is shown for as long as the shared request is not
 * null.
 */
const close = () => exportRequest.set(null);

/** Asks in what form and where to something is exported. */
export default function ExportDialog() {
  const subject = useStore(exportRequest);
  return subject && <ExportOf subject={subject} />;
}

function ExportOf({ subject }: { readonly subject: ExportSubject }) {
  // The vault's id is part of each query key below and is also handed to the planning, so that
  // everything is read from the same vault.
  const { id: vaultId } = useVault();
  const { data: datastores } = useDatastores();
  const [wanted, setFormat] = useState<FormatChoice>("markdown");
  const [output, setOutput] = useState<ChosenOutput>();
  const [isScheduling, setScheduling] = useState(false);
  // Each choice is an object of its own.
  const [choice] = useState(() => crypto.randomUUID());
  // Planning waits for the datastores, because entries are matched against that list; the empty
  // fallback only satisfies the type. The random key and a gcTime of 0 keep one dialog from being
  // given the plan of another.
  const planning = useQuery({
    queryKey: ["export-plan", vaultId, choice],
    queryFn: () => planExport(subject, vaultId, datastores ?? []),
    enabled: datastores !== undefined,
    gcTime: 0,
  });
  const plan = planning.data;
  // Set only for a plan with a single datastore. It is undefined while the plan is still being
  // made as well as for a plan of selectors, so code that must tell these apart has to look at the
  // plan itself.
  const source = plan && "datastore" in plan ? plan : undefined;
  // What is written in a project was never imported, so neither the probe nor the "source" format
  // applies to it, even though its plan does have a datastore.
  const isWriting = "project" in subject;
  const probe = useQuery({
    queryKey: ["export-as-source", vaultId, source?.datastore.guid],
    // The assertion holds because the query is enabled only once there is a source. A selection is
    // not probed either, since only a whole source can be given back.
    queryFn: () => ask(ExportIpcChannel.CAN_RECONSTRUCT, { datastoreId: source!.datastore.guid }),
    enabled: source !== undefined && !source.selection && !isWriting,
    gcTime: 0,
  });
  const files = useQuery({
    queryKey: ["export-files", vaultId, choice],
    // Runs only where files may be involved. With a single source that source decides; with
    // selectors, one filesystem source among the vault's datastores is enough, as the plan doesn't
    // tell which sources it will touch.
    queryFn: () => measureFiles(plan!),
    enabled: (source ? [source.datastore] : plan && datastores)?.some(isOfFiles) === true,
    gcTime: 0,
  });
  const name = nameOf(subject);
  // False until the probe has answered, so "source" stays disabled in the meantime.
  const canGiveBack = probe.data?.eligible === true;
  // A selection has to be handled first: its probe never runs, and explainNoSource would have
  // nothing to tell.
  const lackOfSource = source?.selection ? "Only for a source as a whole" : explainNoSource(probe.data);
  // The user's choice is kept in the state but overruled unless there is a single source.
  // Everything below must read this value and not the wanted one: a plan of selectors is shown and
  // sized as Markdown whatever is wanted.
  const format = source ? wanted : "markdown";
  const ofSource = isWriting ? FORMATS.filter((choice) => choice !== "source") : FORMATS;
  const offered = source ? ofSource : (["markdown"] as const);
  const { hint, sample } = FORMAT_DESCRIPTIONS[format];
  const starting = useSubmission(
    async () => {
      // The button is disabled in this case already. The check also narrows both types for the
      // calls below.
      if (!plan || !output) return;
      // Only the first call is awaited. If it rejects, the dialog stays open and shows the
      // problem; several sources are handed over without waiting, so the dialog closes at once.
      // They also get no format, as they have no choice of one.
      if ("datastore" in plan) await startExport(plan, format, output);
      else exportSeveral(plan, vaultId, output.path);
      close();
    },
    { format, output },
  );
  // A failed plan leaves this false too, so the error is shown while both export buttons stay
  // disabled.
  const isReady = plan !== undefined && output !== undefined;
  // Zero stands for a format that leaves files out, for a measurement that is not there yet and
  // for files without any bytes. The sentences about size appear only above zero, so none of these
  // cases announces "about" nothing.
  const fileBytes = WITHOUT_FILES.has(format) ? 0 : (files.data?.bytes ?? 0);
  const size = `about ${formatBytes(fileBytes)}`;
  // Takes the place of the export dialog but is rendered by the same component. Format and folder
  // therefore survive when the schedule is closed without saving, and the user comes back to them.
  if (isScheduling && source && output) {
    return (
      <ScheduleDialog
        title={`When should ${name} be exported?`}
        description={`Exports happen while Kestrune is open, which makes up for those that it has missed. What was exported before stays.${fileBytes > 0 ? ` Each time, your files come along, ${size}.` : ""}`}
        submitLabel="Export regularly"
        failure="The schedule could not be set up."
        time={presentTime()}
        onSave={async (cronExpression) => {
          // Has to succeed before anything is announced. A rejection skips both the notice and the
          // closing, and goes on to the schedule dialog.
          await scheduleExport(source, format, output, cronExpression);
          notify("success", `${name} will be exported regularly`);
          close();
        }}
        onClose={() => setScheduling(false)}
      />
    );
  }
  return (
    <Dialog
      title={`Export ${name}`}
      description="What is in your vault stays as it is."
      onClose={close}
      actions={
        <>
          <Button onClick={close}>Cancel</Button>
          {source && !source.selection && (
            <Button icon={CalendarClock} disabled={!isReady} onClick={() => setScheduling(true)}>
              Export regularly
            </Button>
          )}
          <Button
            kind="primary"
            icon={FolderOutput}
            disabled={!isReady}
            busy={starting.isPending || (output !== undefined && planning.isPending)}
            onClick={() => starting.mutate()}
          >
            Export
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        <Labelled label="Format" hint={source || !plan ? hint : `${hint} Each source gets a folder.`}>
          {(ids) => (
            <Select
              id={ids.id}
              value={format}
              options={offered.map((value) => ({
                value,
                label: FORMAT_LABELS[value],
                ...(value === "source" && !canGiveBack && { disabled: true, hint: lackOfSource }),
              }))}
              onChange={setFormat}
            />
          )}
        </Labelled>
        {format === "source" && <Lacks files={probe.data?.lacks ?? []} />}
        {sample && (
          <figure className="-mt-2 min-w-0">
            <figcaption className="mb-1 text-xs text-text-tertiary">For example</figcaption>
            <pre
              dir="ltr"
              className="overflow-x-auto rounded-lg bg-surface-1 p-3 font-mono text-xs text-text-secondary dark:bg-surface-2"
            >
              {sample}
            </pre>
          </figure>
        )}
        <FolderField
          label="Folder"
          hint={[
            WRITTEN_LOOSE.has(format)
              ? "The files are put right into it, so an empty one is best."
              : "The export gets a folder of its own in it.",
            ...(fileBytes > 0 ? [`Your files come along, ${size}.`] : []),
          ].join(" ")}
          choose={async () => {
            const chosen = await ask(ExportIpcChannel.SELECT_OUTPUT_DIRECTORY, {
              title: "Where should the export go?",
              defaultPath: lastFolder.value,
            });
            // The grant is kept together with its path, since both are passed on when the export
            // starts or is scheduled.
            const { path, outputPathGrantId: grantId, takenInBy } = chosen;
            // An answer without a path leaves the folder chosen before in place, along with its
            // grant and its warning.
            if (path) setOutput({ path, grantId, takenInBy });
            return path;
          }}
          onChoose={lastFolder.set}
        >
          {/* The end of a long path tells more than its beginning. */}
          <span dir="rtl" className="truncate">
            <bdi dir="ltr">{output?.path ?? "Not chosen yet"}</bdi>
          </span>
        </FolderField>
        {output?.takenInBy !== undefined && (
          <p role="status" className="-mt-3 break-words text-xs text-warning-foreground">
            With its next update, “{output.takenInBy}” will take in this export, too.
          </p>
        )}
        {planning.isError && <Problem what="The entries could not be read." error={planning.error} />}
        {starting.isError && <Problem what="The export could not be started." error={starting.error} />}
      </div>
    </Dialog>
  );
}

function Lacks({ files }: { readonly files: readonly string[] }) {
  // Also covers a probe that hasn't answered, for which the caller passes an empty list.
  if (files.length === 0) return null;
  // Seven files give 2 here: five are named and the last line speaks of two others. With five or
  // fewer the result is zero or negative, and that line is left out.
  const others = files.length - MOST_NAMED;
  return (
    <ul className="-mt-3 flex flex-col gap-1 break-words text-xs text-warning-foreground">
      {files.slice(0, MOST_NAMED).map((each) => (
        <li key={each}>{each}</li>
      ))}
      {others > 0 && <li>The same goes for {countOf(others, "other file")}.</li>}
    </ul>
  );
}

/**
 * Sources are told apart by the name of their datasource. Only a match makes the dialog ask for
 * the size of files.
 */
const isOfFiles = ({ datasourceName }: UiDatastore): boolean => datasourceName === FILESYSTEM.id;

const measureFiles = (plan: ExportPlan): Promise<MeasuredFiles> =>
  ask(ExportIpcChannel.MEASURE_FILES, whatToMeasure(plan));

function whatToMeasure(plan: ExportPlan): MeasureFilesRequest {
  // Selectors are passed on as they are; the rest of the function deals with a single datastore.
  if (!("datastore" in plan)) return { selectors: plan.selectors };
  const { datastore, selection } = plan;
  // False or undefined unless the selection lists block ids, and spreading either adds nothing.
  // The request then names the datastore alone.
  const blockIds = selection?.type === "block-ids" && selection.blockIds;
  return { datastoreId: datastore.guid, ...(blockIds && { blockIds }) };
}

function nameOf(subject: ExportSubject): string {
  // Every kind of subject is recognised by a key that only it has, and the last line relies on the
  // earlier ones having returned: just a datastore or a collection is left there.
  if ("entries" in subject) return subject.entries.what;
  if ("sources" in subject) {
    return subject.sources === "all" ? "everything" : countOf(subject.sources.length, "source");
  }
  // A document is named in preference to its project, because it is then all that gets exported.
  if ("project" in subject) return `“${(subject.document ?? subject.project).name}”`;
  return `“${("datastore" in subject ? subject.datastore : subject.collection).name}”`;
}
