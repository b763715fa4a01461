/*
 * Tells why a search compared words alone and offers a way to change that. The reason picks both
 * the text and what stands below it: a button to unlock the key storage, or a link to the
 * settings. While nothing is ready yet, the note also watches the coverage of the sources and
 * starts the search again by itself.
 */
import { Info } from "lucide-react";
import { useEffect } from "react";
import { useCoverage } from "../meaning/use-coverage.ts";
import { Popover } from "../primitives/popover.tsx";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo, useRoute } from "../routing/route.ts";
import { UnlockButton } from "../settings/tokens/unlock-button.tsx";
import type { MeaningLack } from "./search-by-meaning.ts";
import { searchAgainByMeaning } from "./use-search.ts";

const REASONS: Readonly<Record<MeaningLack, string>> = {
  off: "Searching by meaning is switched off. It also finds what is said in other words.",
  "nothing-ready": "Nothing in this vault is ready to be searched by meaning yet.",
  "no-answer": "The model that compares meanings does not answer at the moment.",
  locked:
    "The key for the service that compares meanings can’t be read: this computer’s key storage is locked.",
};

/** Says that only words were compared, and why. */
export function MeaningLackNote({ lack }: { lack: MeaningLack }) {
  // Called for each reason, as hooks must be; the flag decides whether anything is watched.
  useSearchOnceReady(lack === "nothing-ready");
  return (
    <Popover
      label="Why by word alone"
      align="start"
      className="w-72"
      trigger={
        <button
          type="button"
          className="flex shrink-0 items-center gap-1 rounded text-text-tertiary hover:text-text-primary"
        >
          <Info aria-hidden className="size-3.5" />
          Found by word alone
        </button>
      }
    >
      <p className="leading-6 text-pretty">{REASONS[lack]}</p>
      {lack === "locked" ? <UnlockForMeaning /> : <MeaningSettingsLink />}
    </Popover>
  );
}

/** Searches again with each source that can be found by meaning from now on. */
function useSearchOnceReady(isAwaited: boolean) {
  const { id: vaultId } = useVault();
  const { sources = [] } = useCoverage({ enabled: isAwaited }).data ?? {};
  const readyCount = sources.filter(({ state }) => state === "embedded").length;
  // Runs again when the number of ready sources changes, so going from 0 to 1 and then to 2
  // searches twice. Depending on the count rather than on `sources` keeps a mere refresh of the
  // list from starting another search.
  useEffect(() => {
    if (isAwaited && readyCount > 0) void searchAgainByMeaning(vaultId);
  }, [isAwaited, readyCount, vaultId]);
}

function UnlockForMeaning() {
  const { id: vaultId } = useVault();
  return (
    <div className="mt-2">
      <UnlockButton size="small" onUnlocked={() => void searchAgainByMeaning(vaultId)} />
    </div>
  );
}

/** Leads to where searching by meaning is set up, and from there back to this search. */
export function MeaningSettingsLink() {
  // Only the search page is worth returning to with its parameters; from elsewhere the link
  // carries no way back.
  const { path, params } = useRoute();
  const back = path === "/search" ? hrefTo(path, params) : undefined;
  return (
    <a
      href={hrefTo("/settings/meaning", { back })}
      className="mt-2 inline-block rounded text-text-link underline underline-offset-2"
    >
      Set up search by meaning
    </a>
  );
}
