import { useMutation } from "@tanstack/react-query";
import { Download, FolderOpen } from "lucide-react";
import { type FormEvent, useEffect } from "react";
import { useStore } from "../bridge/store.ts";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { chooseFolder } from "../vaults/folders.ts";
import { ExportField } from "./export-field.tsx";
import { changeDraft, draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { guideOf } from "./import-guides.ts";
import { noteRun } from "./import-runs.ts";
import type { Importer } from "./importers.ts";
import { useFoundExport } from "./look-into-export.ts";
import { cleanPath } from "./recognise-export.ts";
import { startImport, toSource } from "./start-import.ts";
import { suggestName, TargetFields, useNameIsTaken } from "./target-fields.tsx";
import { useSettled } from "./use-settled.ts";

interface ImportFormProps {
  readonly importer: Importer;
  readonly isOnly: boolean;
}

/** Asks for the export, and for the source that it goes into. */
export function ImportForm({ importer, isOnly }: ImportFormProps) {
  const vault = useVault();
  const draft = useStore(draftStore);
  const guide = guideOf(importer);
  const path = cleanPath(draft.path);
  const found = useFoundExport(useSettled(path), importer);
  const datastores = useDatastores().data ?? [];
  const updatable = datastores.filter(
    ({ datasourceName, status }) => datasourceName === importer.id && status !== "deleting",
  );
  const ofSamePath = updatable.find(({ sourceUri }) => sourceUri !== null && sourceUri === path);
  const targetGuid = draft.target === undefined ? ofSamePath?.guid : draft.target;
  const target = updatable.find(({ guid }) => guid === targetGuid);
  const name = draft.name ?? suggestName(importer, datastores);
  const isNameTaken = useNameIsTaken(name) && !target;

  const choice = useMutation({
    mutationFn: chooseFolder,
    onSuccess: (chosen) => chosen && changeDraft({ path: chosen }),
  });
  const start = useMutation({
    mutationFn: () =>
      startImport({
        vaultId: vault.id,
        datasourceName: importer.id,
        datastoreName: target?.name ?? name.trim(),
        datastoreDescription: target?.description ?? draft.description.trim(),
        importType: "manual",
        source: toSource(found.data!),
        ...(target && { datastoreId: target.guid }),
      }),
    onSuccess: () => {
      if (draft.repeats) noteRun(draft.repeats, { isRepeated: true });
      draftStore.set(EMPTY_DRAFT);
      goTo("/imports", {}, { replace: true });
    },
  });
  const isChosen = found.data && !found.data.recognition.better;
  const isReady = isChosen && (target !== undefined || (name.trim() && !isNameTaken));
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    if (isReady && !start.isPending) start.mutate();
  };
  // A refusal was about what the form said then.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes with any change
  useEffect(() => start.reset(), [draft]);

  const label = target ? `Update “${target.name}”` : "Import";
  useCommands([
    {
      ...{ id: "choose-export", title: "Choose the folder to import", group: "Import", icon: FolderOpen },
      shortcut: "Mod+O",
      run: () => choice.mutate(),
    },
    ...(isReady
      ? [
          {
            ...{ id: "start-import", title: label, group: "Import", icon: Download },
            shortcut: "Mod+Enter",
            run: () => submit(),
          },
        ]
      : []),
  ]);

  return (
    <Screen
      title={`Import from ${importer.name}`}
      description={guide.brings}
      width="text"
      actions={!isOnly && <Button onClick={() => goTo("/imports/new")}>Another kind</Button>}
    >
      <form onSubmit={submit} className="flex flex-col gap-7">
        <p className="max-w-prose text-text-secondary">{guide.howToGet}</p>
        <ExportField
          importer={importer}
          path={draft.path}
          found={found}
          isChoosing={choice.isPending}
          choiceError={choice.error}
          onChoose={() => choice.mutate()}
          onChange={(next) => changeDraft({ path: next })}
        />
        {isChosen && (
          <>
            <TargetFields {...{ updatable, target, name, isNameTaken }} />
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
