import { useMutation } from "@tanstack/react-query";
import { Download, FileInput, FolderOpen } from "lucide-react";
import { type FormEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { type NextStep, tellBesideButton } from "../../../../shared/imports/refusal.ts";
import { useStore } from "../bridge/store.ts";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { useAppHomes, useKnownPath } from "./app-homes.ts";
import { type Choosable, labelOfChoice, listChoosable } from "./choosable.ts";
import { chooseExport } from "./choose-export.ts";
import { CountedExport } from "./counted-export.tsx";
import { ExportCard } from "./export-card.tsx";
import { ExportChoice } from "./export-choice.tsx";
import { ExportField } from "./export-field.tsx";
import { ExportSteps } from "./export-steps.tsx";
import { FilesMode } from "./files-mode.tsx";
import { FolderCard } from "./folder-card.tsx";
import { HomeChoice } from "./home-choice.tsx";
import { changeDraft, claimDraft, draftFor, draftStore, EMPTY_DRAFT, releaseDraft } from "./import-draft.ts";
import { findUnusual, ImportOptions, keptOptionsOf, settingsOf } from "./import-options.tsx";
import { noteRun } from "./import-runs.ts";
import type { Importer } from "./importers.ts";
import { findLikelyTarget, findOfSamePlace } from "./likely-target.ts";
import { isOneExport, useRecognition } from "./look-into-export.ts";
import { isFollowedPlace, MissingChoice } from "./missing-choice.tsx";
import { NewSourceFields, useNameError } from "./new-source-fields.tsx";
import { takeStep } from "./open-dropped.ts";
import { cleanPath, isWholePath, nameOfSource } from "./recognise-export.ts";
import { findUpdatable } from "./service-datasets.ts";
import { separateKnown } from "./several/separate-known.ts";
import { openSeveralOf } from "./several/several-draft.ts";
import { startImport } from "./start-import.ts";
import { nameFiles, suggestName } from "./suggest-name.ts";
import { TargetChoice, UPDATE_THERE } from "./target-choice.tsx";
import { useOpenForm } from "./use-open-form.ts";
import { useSettled } from "./use-settled.ts";

interface ImportFormProps {
  readonly importer: Importer;
  readonly isOnly: boolean;
  /** The source to bring up to date, when that is settled. */
  readonly updated?: UiDatastore | undefined;
  /** For what its service also gives without a file. */
  readonly onFetchInstead?: (() => void) | undefined;
}

/** Asks for the export, and for the source that it goes into. */
export function ImportForm({ importer, isOnly, updated, onFetchInstead }: ImportFormProps) {
  const vault = useVault();
  const ownName = `${importer.id} ${updated?.guid ?? ""}`;
  useLayoutEffect(() => claimDraft(ownName), [ownName]);
  const draft = draftFor(ownName, useStore(draftStore));
  useKnownPath(importer.id, updated?.sourceUri);
  const typed = useMemo(() => draft.paths.map(cleanPath).filter(Boolean), [draft.paths]);
  const paths = useSettled(typed);
  const recognition = useRecognition(paths, importer);
  const { exports = [], obstacle } = recognition.data ?? {};
  const found = exports.length === 1 ? exports[0] : undefined;

  const homes = useAppHomes().filter(({ kind }) => kind === importer.id);
  const home = homes.find(({ path }) => path === found?.path);
  const datastores = useDatastores().data ?? [];
  const updatable = findUpdatable(importer, datastores);
  // A folder that is in use has one source, which follows it.
  const isInUse = importer.guide.mainFile?.isInUse || found?.folderContents;
  const follower = isInUse ? findOfSamePlace(found, importer, updatable) : undefined;
  const likely = found && findLikelyTarget(found, importer, updatable);
  const ownChoice = draft.target === undefined ? likely : draft.target;
  // Another folder is another source. One that was moved is chosen in the update of its own.
  const hasChoice = updatable.length > 0 && !found?.folderContents;
  const targetGuid = (updated ?? follower)?.guid ?? (hasChoice ? ownChoice : null);
  const target = updatable.find(({ guid }) => guid === targetGuid);
  // It is said of this export and this source alone.
  const wholeName = `${target?.guid} ${typed.join("\n")}`;
  const [toldWhole, tellWhole] = useState("");
  const takesOutMissing = target !== undefined && toldWhole === wholeName;
  const name = draft.name ?? suggestName(home?.name ?? nameOfSource(found, importer), datastores);
  const nameError = useNameError(name);

  const perFileNames =
    draft.isPerFile && targetGuid === null ? nameFiles(found?.files, datastores) : undefined;

  const options = settingsOf(importer.options, draft.options ?? keptOptionsOf(target));

  const choice = useMutation({
    mutationFn: (choosable: Choosable) => chooseExport(choosable, importer, { multiple: !updated }),
    async onSuccess(chosen, choosable) {
      const isTogether =
        chosen.length < 2 ||
        (choosable === "files" && importer.supportsMultipleFiles) ||
        (await isOneExport(chosen, importer.id));
      const exports = isTogether
        ? separateKnown(chosen, updated ? [] : updatable)
        : chosen.map((path) => [path]);
      if (exports.length > 1) openSeveralOf(importer.id, exports);
      else if (chosen.length > 0) changeDraft({ paths: chosen });
    },
  });
  const isShown = useIsShown();
  const start = useMutation({
    mutationFn: () =>
      startImport({
        vaultId: vault.id,
        datastore: target,
        file: found,
        isFromForm: true,
        ...(home?.settings && { settings: home.settings }),
        // Without a word on them, a source keeps to what was chosen for it before.
        ...((!target || draft.options) && importer.options && { options }),
        datasourceName: importer.id,
        datastoreName: name.trim(),
        datastoreDescription: draft.description.trim(),
        perFileNames,
        ...(takesOutMissing && { consent: { takesOutMissing } }),
      }),
    onSuccess: () => {
      if (draft.repeats) noteRun(draft.repeats, { isRepeated: true });
      draftStore.set(EMPTY_DRAFT);
      if (isShown.current) goTo("/imports", {}, { replace: true });
    },
  });
  const isReady = found && paths === typed && (target || perFileNames || (targetGuid === null && !nameError));
  const form = useRef<HTMLFormElement>(null);
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    if (typed.length === 0) pressFirst(form.current!);
    else if (isReady && !start.isPending) start.mutate();
  };
  useOpenForm(importer.id);
  const foundPath = found?.path;
  useEffect(() => {
    if (foundPath !== undefined) goOn(form.current!);
  }, [foundPath]);
  // A refusal was about what the form said then.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes with any change
  useEffect(() => start.reset(), [draft]);

  const label = target ? "Update" : "Import";
  useCommands([
    ...listChoosable(importer).map((choosable, index) => ({
      id: `choose-${choosable}`,
      title: `${labelOfChoice(choosable, importer)} to import`,
      group: "Import",
      icon: choosable === "folder" ? FolderOpen : FileInput,
      ...(index === 0 && { shortcut: "Mod+O" }),
      run: () => choice.mutate(choosable),
    })),
    ...(isReady
      ? [
          {
            id: "start-import",
            title: `${label} “${target?.name ?? name}”`,
            group: "Import",
            icon: Download,
            shortcut: "Mod+Enter",
            run: () => submit(),
          },
        ]
      : []),
  ]);

  const failure = choice.error ?? recognition.error;
  const isNoPath = paths === typed && !typed.every(isWholePath);
  const error = failure
    ? explainBriefly(failure)
    : isNoPath
      ? "Enter the whole path, beginning with “/” or a drive’s letter."
      : obstacle && tellBesideButton(obstacle);
  const nextStep = failure || isNoPath ? undefined : obstacle?.nextStep;
  // What was chosen has to give way to what lies on this computer.
  const isAboutHomes = nextStep?.type === "take-kind" && nextStep.kind === importer.id;
  const onStep = (step: NextStep) => {
    if (isAboutHomes) changeDraft({ paths: homes.length === 1 ? [homes[0]!.path] : [] });
    else if (step.type === "take-folder") changeDraft({ paths: [step.path] });
    else takeStep(step);
  };
  return (
    <Screen
      title={updated ? `Update “${updated.name}”` : `Import from ${importer.name}`}
      description={updated ? describeUpdate(importer) : importer.guide.brings}
      width="text"
      actions={
        <>
          {onFetchInstead && <Button onClick={onFetchInstead}>Fetch from {importer.name}</Button>}
          {!isOnly && !updated && <Button onClick={chooseOtherKind}>Another kind</Button>}
        </>
      }
    >
      <form ref={form} onSubmit={submit} className="flex flex-col gap-6">
        {importer.guide.caveat && <p className="text-text-secondary">{importer.guide.caveat}</p>}
        <ExportField
          importer={importer}
          paths={draft.paths}
          error={error ?? null}
          nextStep={isAboutHomes && homes.length === 0 ? undefined : nextStep}
          onStep={onStep}
          choosing={choice.isPending ? choice.variables : undefined}
          onChoose={(choosable) => choice.mutate(choosable)}
          onChange={(next) => changeDraft({ paths: next })}
        />
        {typed.length === 0 && homes.length > 1 && <HomeChoice homes={homes} />}
        {recognition.isLoading && <Skeleton className="h-24 rounded-xl" />}
        {exports.length > 1 && (
          <ExportChoice
            exports={exports}
            onChoose={(next) => changeDraft({ paths: [next] })}
            onChooseAll={
              updated
                ? undefined
                : () =>
                    openSeveralOf(
                      importer.id,
                      exports.map(({ path }) => [path]),
                    )
            }
          />
        )}
        {exports.length === 0 && !recognition.isLoading && <ExportSteps importer={importer} />}
        <div aria-live="polite" className="contents">
          {found?.folderContents && (
            <FolderCard
              name={found.name}
              path={found.path}
              contents={found.folderContents}
              options={findUnusual(importer.options, options)}
              datastoreGuid={target?.guid}
            />
          )}
          {found && !found.folderContents && (
            <ExportCard
              importer={importer}
              found={found}
              isInside={!found.files && !paths.includes(found.path)}
              isPerFile={perFileNames !== undefined}
            />
          )}
          {found && importer.countsExports && <CountedExport kind={importer.id} found={found} />}
        </div>
        {found && (
          <>
            {!updated && !follower && hasChoice && (
              <TargetChoice
                importer={importer}
                updatable={updatable}
                target={targetGuid}
                exportName={found.name}
              />
            )}
            {found.folderContents && !target && updatable.length > 0 && (
              <p className="text-text-secondary">{UPDATE_THERE}</p>
            )}
            {targetGuid === null && found.files && importer.supportsMultipleFiles && (
              <div>
                <FilesMode
                  isPerFile={draft.isPerFile ?? false}
                  onChange={(isPerFile) => changeDraft({ isPerFile })}
                />
              </div>
            )}
            {targetGuid === null && !perFileNames && (
              <NewSourceFields name={name} nameError={nameError} description={draft.description} />
            )}
            {importer.options && (
              <ImportOptions key={target?.guid} options={importer.options} chosen={options} />
            )}
            {target && (
              <MissingChoice
                target={target}
                isFollowed={isFollowedPlace(target, found, importer)}
                takesOutMissing={takesOutMissing}
                onChange={(isWhole) => tellWhole(isWhole ? wholeName : "")}
              />
            )}
            {start.isError && <Problem what="The import could not be started." error={start.error} />}
            <div>
              <Button type="submit" kind="primary" disabled={!isReady} busy={start.isPending}>
                {label}
              </Button>
            </div>
          </>
        )}
      </form>
    </Screen>
  );
}

export function chooseOtherKind(): void {
  releaseDraft();
  goTo("/imports/new");
}

function describeUpdate({ guide: { mainFile }, isRemote }: Importer): string {
  if (!mainFile && !isRemote) return "With the files as they are now";
  return mainFile?.isInUse ? "With what is in its folder now" : "With a newer export of the same account";
}

/** The first of a form's buttons, which keeps the focus, as if it had been clicked. */
function pressFirst(form: HTMLFormElement): void {
  const first = form.querySelector("button");
  first?.focus();
  first?.click();
}

/** Whoever has chosen an export, rather than typing its path, stands on the next step. */
function goOn(form: HTMLFormElement): void {
  if (document.activeElement?.matches("input")) return;
  const [start, choice] = ["[type=submit]:enabled", "[role=radio]"].map((each) => form.querySelector(each));
  ((start ?? choice) as HTMLElement | null)?.focus();
}
