/*
 * Guides the user of an empty vault to a first import, or shows the imports that are already
 * running. Which of the two appears follows from the store of runs, so the view changes by itself
 * when a run begins or ends. The way in is a general import button, or a link for each importer
 * that opens the import page with its kind chosen.
 */
import { useStore } from "../bridge/store.ts";
import { ActiveImports } from "../imports/active-imports.tsx";
import { ImportButton } from "../imports/import-button.tsx";
import type { ImportRun } from "../imports/import-run.ts";
import { runStore } from "../imports/import-runs.ts";
import { IMPORTERS } from "../imports/importers.ts";
import { listActive } from "../imports/list-runs.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";

/** What an empty vault shows in place of its tiles. */
export function FirstStep() {
  const { id: vaultId } = useVault();
  // Runs into other vaults are left out: they wouldn't fill this one.
  const runs = listActive(useStore(runStore)).filter((run) => run.vaultId === vaultId);
  // Replaces the invitation as a whole, so that nobody is asked to import what is already coming.
  if (runs.length > 0) return <OnTheirWay runs={runs} />;
  return (
    <div className="flex max-w-lg flex-col items-start py-6">
      <h2 className="text-xl font-semibold">Bring in your first records</h2>
      <p className="mt-2 text-base text-text-secondary">
        Kestrune makes them searchable in this vault, on this computer. The originals stay as they are.
      </p>
      <ImportButton size="large" className="mt-6" />
      <section aria-labelledby="importers" className="mt-10">
        <h3 id="importers" className="text-text-tertiary">
          Kestrune takes in exports of
        </h3>
        <ul className="mt-2 -ml-2 flex flex-wrap gap-1">
          {IMPORTERS.map(({ id }) => {
            // Renamed with a capital, because JSX takes a lower-case tag for an HTML element.
            const { icon: Icon, name } = kindOf(id);
            return (
              <li key={id}>
                <a
                  href={hrefTo("/imports/new", { kind: id })}
                  className="flex h-8 items-center gap-2 rounded-md px-2 transition-colors hover:bg-surface-2"
                >
                  <Icon aria-hidden className="size-4 text-text-tertiary" />
                  {name}
                </a>
              </li>
            );
          })}
        </ul>
      </section>
    </div>
  );
}

/**
 * Gets at least one run, as FirstStep shows it only then.
 */
const OnTheirWay = ({ runs }: { runs: readonly ImportRun[] }) => (
  <div className="max-w-lg py-6">
    <h2 className="text-xl font-semibold">Your first records are on their way</h2>
    <p className="mt-2 text-base text-text-secondary">
      They show up here as soon as they are in the vault. You can do something else meanwhile.
    </p>
    <ul className="mt-6 flex flex-col gap-4">
      <ActiveImports active={runs} />
    </ul>
  </div>
);
