/*
 * Shows the rows of severalStore as one form and starts an import for each row that is ready. Each
 * render derives recognitions, plans and names from the rows, matched to one another by index.
 * Submitting goes through the ready plans one at a time: a row whose import starts leaves the
 * store, while one that fails stays with its reason. The list is therefore what is still to be
 * done, and the view goes to the imports once the last row has started.
 */
import { useMutation, useQueries } from "@tanstack/react-query";
import { Download } from "lucide-react";
import { type FormEvent, useEffect, useRef } from "react";
import { BROUGHT_BY_OTHERS } from "../../../../../shared/imports/brought-by-others.ts";
import type { RefusedFiles } from "../../../../../shared/imports/recognition.ts";
import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { useCommands } from "../../palette/commands.ts";
import { Button } from "../../primitives/button.tsx";
import { Screen } from "../../primitives/screen.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { useIsShown } from "../../primitives/use-is-shown.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { useVault } from "../../queries/vault-context.ts";
import { goTo } from "../../routing/route.ts";
import { findImporter } from "../importers.ts";
import { recognitionOf } from "../look-into-export.ts";
import { takeStep } from "../open-dropped.ts";
import { tellLeftOut } from "../price-of-kind.ts";
import type { FoundExport } from "../recognise-export.ts";
import { Refused } from "../refused.tsx";
import { startImport } from "../start-import.ts";
import { nameRows } from "./name-rows.ts";
import { byAge } from "./place-rows.ts";
import { planRows, type RowPlan } from "./plan-rows.ts";
import {
  changeRow,
  listLeftBehind,
  listRefused,
  removeRow,
  type SeveralRow,
  severalStore,
  takeStepOfRefused,
} from "./several-draft.ts";
import { SeveralRowFields } from "./several-row.tsx";

/** A row for each of the exports that were chosen together, and one button for all. */
export function SeveralImports() {
  const { id: vaultId } = useVault();
  const draft = useStore(severalStore);
  const { rows } = draft;
  const refused = listRefused(draft);
  const datastores = useDatastores().data ?? [];
  // One query per row, in the order of the rows. Results are read by index further down, so
  // nothing may be filtered or sorted here.
  const recognitions = useQueries({
    queries: rows.map(({ paths, kind }) => recognitionOf(paths, findImporter(kind), vaultId)),
  });
  const plans = planRows(
    rows,
    recognitions.map(({ data }) => data),
    datastores,
  );
  const names = nameRows(rows);
  // The order in which the imports will start. Only this list is sorted, because plans has to keep
  // the order of names and recognitions.
  const ready = plans.filter((plan) => plan.isReady).toSorted(byAge);
  const openCount = plans.filter((plan) => plan.isOpen).length;
  // One click is to take all of them.
  const isLooking = recognitions.some(({ isLoading }) => isLoading);
  // Rows that are neither ready nor open don't hold back the others: with three ready and one
  // blocked, the three can start. A single open row stops them all.
  const isReady = ready.length > 0 && openCount === 0 && !isLooking;
  const isShown = useIsShown();
  const list = useRef<HTMLUListElement>(null);
  const start = useMutation({
    async mutationFn() {
      // Collects the ids of the imports that make one source, under the row they gather around. If
      // B and C join A, A starts with no joins, B with A's id, and C with those of A and B. If A
      // fails, B finds no ids and starts with no joins. Keys are compared by identity, so a
      // companion must be the very object that its own plan holds.
      const started = new Map<SeveralRow, readonly string[]>();
      for (const plan of ready) {
        const { row, companion, isJoining } = plan;
        const first = isJoining && companion ? companion : row;
        const joins = started.get(first) ?? [];
        try {
          started.set(first, [...joins, await startPlanned(plan, joins, vaultId)]);
        } catch (error) {
          // A failure is kept on its row and the loop goes on, so one bad export doesn't stop
          // those after it.
          changeRow(row, { failure: explainBriefly(error) });
          continue;
        }
        // Without a row, there would be nothing to show here.
        const isLast = severalStore.value.rows.length === 1;
        // The count comes from the store and not from the render, since earlier passes have
        // already removed rows. Whoever has left this screen in the meantime isn't pulled to
        // another page.
        if (isLast && isShown.current) goTo("/imports", {}, { replace: true });
        removeRow(row);
      }
    },
    // Runs even when some rows failed, as their errors are caught inside the loop.
    onSuccess() {
      // The button can't keep the focus when only rows are left that need something first.
      if (!document.activeElement?.matches("input")) list.current?.focus({ preventScroll: true });
    },
  });
  useFocusKept(list, plans.filter(({ obstacle }) => obstacle).length);
  const form = useRef<HTMLFormElement>(null);
  // Called by the form with an event and by the command without one. The shortcut doesn't go
  // through the button, so readiness and a running start are checked here too; otherwise a second
  // press could start the same rows twice.
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    if (isReady && !start.isPending) start.mutate();
  };
  // Puts the focus on the button once everything is ready, so that Enter starts the imports.
  // Someone who is in a field or on a button keeps their place.
  useEffect(() => {
    const isBusy = document.activeElement?.matches("input, button");
    if (isReady && !isBusy)
      form.current?.querySelector<HTMLElement>("[type=submit]")?.focus({ preventScroll: true });
  }, [isReady]);
  // Open rows count as well, though the button waits for them: three ready and two open give
  // “Import all 5”. Blocked rows are not counted.
  const wantedCount = ready.length + openCount;
  const label = wantedCount > 1 ? `Import all ${wantedCount}` : "Import";
  useCommands(
    isReady
      ? [
          {
            id: "start-imports",
            title: label,
            group: "Import",
            icon: Download,
            shortcut: "Mod+Enter",
            run: () => submit(),
          },
        ]
      : [],
  );
  return (
    <Screen
      title={rows.length > 0 ? `Import ${countOf(rows.length, "export")}` : "This can’t be imported as it is"}
      description={rows.length > 0 && "Each becomes a new source, or brings one up to date."}
      width="text"
    >
      <form ref={form} onSubmit={submit} className="flex flex-col gap-5">
        <ul
          ref={list}
          tabIndex={-1}
          className="-mx-3 divide-y divide-border-subtle outline-none empty:hidden"
        >
          {plans.map((plan, index) => (
            <SeveralRowFields
              key={`${plan.row.paths[0]} ${plan.row.kinds.join()}`}
              plan={plan}
              title={names[index]!}
              isLooking={recognitions[index]!.isLoading}
              error={recognitions[index]!.error}
            />
          ))}
        </ul>
        {refused.length > 0 && (
          <section aria-labelledby="refused">
            <h2 id="refused" className="mb-1 font-medium">
              Left out
            </h2>
            <ul className="text-text-secondary">
              {refused.map((each) => (
                <li key={`${each.name} ${each.reason}`} className="flex py-0.5">
                  <Refused
                    refusal={each}
                    name={each.name}
                    onStep={(step) => takeStepOfRefused(each) || takeStep(step)}
                  />
                </li>
              ))}
            </ul>
          </section>
        )}
        {rows.length > 0 && (
          <div className="flex items-center gap-3">
            <Button type="submit" kind="primary" disabled={!isReady} busy={start.isPending}>
              {label}
            </Button>
            {openCount > 0 && <span className="text-text-secondary">First say where each goes.</span>}
          </div>
        )}
      </form>
    </Screen>
  );
}

/**
 * Expects a ready plan, as it relies on there being an importer. Gives the id of the import, which
 * later rows may need for their joins.
 */
function startPlanned(plan: RowPlan, joins: readonly string[], vaultId: string) {
  const { row, importer, found, target, name, perFileNames } = plan;
  // A source counts such places from its own folder.
  const isOwnFolder = !target || target.sourceUri === row.paths[0];
  // Sent along for a new source, or for an update whose source lies at the row's first path. For a
  // source from elsewhere it is dropped.
  const { broughtByOthers } = row;
  // The name and description count only without a target, since startImport prefers those of an
  // existing source. A name of mere spaces falls back to that of the importer.
  return startImport({
    vaultId,
    datastore: target,
    file: found && withRowsRefusal(found, row),
    isFromForm: true,
    perFileNames,
    joins,
    ...(broughtByOthers && isOwnFolder && { options: { [BROUGHT_BY_OTHERS]: broughtByOthers } }),
    datasourceName: importer!.id,
    datastoreName: name.trim() || importer!.name,
    datastoreDescription: "",
  });
}

/** Of a folder that several rows share, only what none of them brings stays out. */
function withRowsRefusal(found: FoundExport, row: SeveralRow): FoundExport {
  // What was refused for the whole folder is dropped and worked out anew for this row, or every
  // row would report files that another one brings.
  const { refused: _, ...file } = found;
  const { kind, possibleKinds, name, paths } = row;
  const fileCount = possibleKinds.find((each) => each.kind === kind)?.leftOutCount ?? 0;
  const ofKind: RefusedFiles = {
    name,
    reason: `${tellLeftOut(fileCount)}.`,
    nextStep: { type: "take-all", paths },
    fileCount,
  };
  // Two entries left behind and a fileCount of 3 make three entries, the last one standing for 3
  // files. With none at all, the field is absent and startImport notes nothing as left out.
  const refused = [...listLeftBehind(row), ...(fileCount > 0 ? [ofKind] : [])];
  return refused.length > 0 ? { ...file, refused } : file;
}
