/*
 * Lets a person fetch records from a service and start an import, either into a source that is
 * there or into a new one. Each setting is worked out anew on every render: a given source settles
 * the target, then comes what the draft holds, then a suggestion. The dataset comes first, because
 * it decides which sources can be updated, and these decide the target and the suggested name.
 * Until there is a token, only its row is shown. Button, form and command all go through one
 * submit function, and a successful start empties the shared draft.
 */
import { useMutation } from "@tanstack/react-query";
import { Download } from "lucide-react";
import { type FormEvent, useLayoutEffect, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ServiceDataset } from "../../../../shared/datasources/datasource-descriptor.ts";
import { useStore } from "../bridge/store.ts";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { TokenRow } from "../settings/tokens/token-row.tsx";
import type { TokenService } from "../settings/tokens/token-services.ts";
import { useToken } from "../settings/tokens/use-token.ts";
import { isPlaceNoted } from "../sources/source-abilities.ts";
import { DatasetChoice } from "./dataset-choice.tsx";
import { claimDraft, draftFor, draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { chooseOtherKind } from "./import-form.tsx";
import { noteRun } from "./import-runs.ts";
import type { Importer } from "./importers.ts";
import { MissingChoice } from "./missing-choice.tsx";
import { NewSourceFields, useNameError } from "./new-source-fields.tsx";
import { datasetOf, findUpdatable } from "./service-datasets.ts";
import { startImport } from "./start-import.ts";
import { suggestName } from "./suggest-name.ts";
import { TargetChoice } from "./target-choice.tsx";
import { useOpenForm } from "./use-open-form.ts";

/**
 * A given source hides the choices of dataset, target and other kinds, so the form can then only
 * update that one.
 */
interface ServiceFormProps {
  readonly importer: Importer;
  readonly service: TokenService;
  /** The source to bring up to date, when that is settled. */
  readonly updated: UiDatastore | undefined;
  /**
   * Undefined hides the button for files. ServiceOrFile passes that when the source is settled and
   * its importer has datasets.
   */
  readonly onChooseFile: (() => void) | undefined;
}

/** Has records fetched from the service that holds them, once the user has given a token for it. */
export function ServiceForm({ importer, service, updated, onChooseFile }: ServiceFormProps) {
  const vault = useVault();
  // The draft is claimed and read under the same name. It differs by importer and by source, so
  // what was typed for one source is not asked for under the name of another.
  const ownName = `${importer.id} ${updated?.guid ?? ""}`;
  useLayoutEffect(() => claimDraft(ownName), [ownName]);
  // A hook has to be called on every render, so null stands for the case without a file, rather
  // than a condition around the call.
  useOpenForm(onChooseFile ? importer.id : null);
  const draft = draftFor(ownName, useStore(draftStore));
  // Three cases matter below: null shows why a token is needed, a token shows the form, and
  // undefined shows neither.
  const { data: token } = useToken(service.id);

  const datastores = useDatastores().data ?? [];
  // What the source was fetched as outranks the draft. A source that has no dataset noted falls
  // back to the draft as well.
  const wanted = (updated && datasetOf(updated)) ?? draft.dataset;
  // An id that the importer doesn't list gives its first dataset. Without datasets this stays
  // undefined, and the import gets no settings.
  const dataset = importer.datasets?.find(({ id }) => id === wanted) ?? importer.datasets?.[0];
  const updatable = findUpdatable(importer, datastores, dataset);
  // What came from no file came from the same account.
  const fetched = updatable.filter(({ sourceUri }) => !sourceUri);
  // Null means a new source, undefined that a person has to choose. With nothing to update it is
  // null. With two sources of which one was fetched, it is that one. With two fetched ones, or
  // only one from a file, it stays undefined.
  const likely = updatable.length === 0 ? null : fetched.length === 1 ? fetched[0]!.guid : undefined;
  // Null in the draft is a decision for a new source, so only undefined may give way to the
  // suggestion. With ?? a chosen null would be lost.
  const targetGuid = updated?.guid ?? (draft.target === undefined ? likely : draft.target);
  // A GUID that is no longer among the updatable sources, as when its source is being deleted,
  // finds nothing here, and the form is not ready.
  const target = updatable.find(({ guid }) => guid === targetGuid);
  // It is said of this source alone.
  const [whole, tellWhole] = useState<string>();
  // The GUID is kept instead of a mere yes, so that consent given for one source doesn't carry
  // over when another is chosen.
  const takesOutMissing = target !== undefined && whole === target.guid;
  // A name that was typed stays even when it is empty. Only an untouched one follows the dataset
  // and the names already taken.
  const name = draft.name ?? suggestName(nameOfSource(importer, dataset), datastores);
  const nameError = useNameError(name);

  const isShown = useIsShown();
  // Consent and dataset are added only when they apply, so their keys are absent otherwise. If the
  // start fails, the draft stays as it is and the problem appears above the button.
  const start = useMutation({
    mutationFn: () =>
      startImport({
        vaultId: vault.id,
        datastore: target,
        file: undefined,
        isFetched: true,
        isFromForm: true,
        datasourceName: importer.id,
        datastoreName: name.trim(),
        datastoreDescription: draft.description.trim(),
        ...(takesOutMissing && { consent: { takesOutMissing } }),
        ...(dataset && { settings: { dataset: dataset.id } }),
      }),
    onSuccess: () => {
      if (draft.repeats) noteRun(draft.repeats, { isRepeated: true });
      draftStore.set(EMPTY_DRAFT);
      // The user may have gone elsewhere while the start was pending, and is not to be pulled away
      // from there.
      if (isShown.current) goTo("/imports", {}, { replace: true });
    },
  });
  // An update needs a target that was found, and the name doesn't matter. A new source needs null
  // and a name without an error. An undecided target satisfies neither.
  const isReady = Boolean(token) && (target !== undefined || (targetGuid === null && !nameError));
  // The command calls this without an event. For the form, the browser's own submission has to be
  // prevented, as it would load the page anew. The check for a pending start keeps the shortcut
  // from starting a second import.
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    if (isReady && !start.isPending) start.mutate();
  };
  const label = target ? "Update" : "Import";
  const command = { id: "start-import", title: `${label} “${target?.name ?? name}”`, icon: Download };
  // The hook gets an empty list while the form isn't ready, so the shortcut then has nothing to
  // run.
  useCommands(isReady ? [{ ...command, group: "Import", shortcut: "Mod+Enter", run: () => submit() }] : []);

  return (
    <Screen
      title={updated ? `Update “${updated.name}”` : `Import from ${importer.name}`}
      description={updated ? `With what is at ${service.maker} now` : importer.guide.brings}
      width="text"
      actions={
        <>
          {onChooseFile && <Button onClick={onChooseFile}>Use an exported file</Button>}
          {!updated && <Button onClick={chooseOtherKind}>Another kind</Button>}
        </>
      }
    >
      <div className="flex flex-col gap-6">
        <div className="rounded-xl bg-surface-1 p-5 dark:bg-surface-2">
          <TokenRow service={service} />
          {token === null && (
            <p className="mt-3 max-w-prose text-text-secondary">
              To fetch your records, Kestrune needs a {service.word} from {service.maker}. It is kept on this
              computer.
            </p>
          )}
        </div>
        {token && (
          <form onSubmit={submit} className="flex flex-col gap-6">
            {!updated && importer.datasets && dataset && (
              <DatasetChoice datasets={importer.datasets} chosen={dataset} />
            )}
            {!updated && updatable.length > 0 && (
              <TargetChoice importer={importer} updatable={updatable} target={targetGuid} isFetched />
            )}
            {targetGuid === null && (
              <NewSourceFields name={name} nameError={nameError} description={draft.description} />
            )}
            {target && (
              <MissingChoice
                target={target}
                isFollowed={isPlaceNoted(target)}
                takesOutMissing={takesOutMissing}
                onChange={(isWhole) => tellWhole(isWhole ? target.guid : undefined)}
              />
            )}
            {start.isError && <Problem what="The import could not be started." error={start.error} />}
            <div>
              <Button type="submit" kind="primary" disabled={!isReady} busy={start.isPending}>
                {label}
              </Button>
            </div>
          </form>
        )}
      </div>
    </Screen>
  );
}

/**
 * A dataset called "Books" of an importer called "Shelf" suggests "Shelf books".
 */
const nameOfSource = ({ name }: Importer, dataset: ServiceDataset | undefined): string =>
  dataset ? `${name} ${dataset.name.toLowerCase()}` : name;
