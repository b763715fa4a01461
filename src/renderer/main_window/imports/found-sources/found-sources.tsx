import { memo, useRef } from "react";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { useDatastores } from "../../queries/datastores.ts";
import type { AppHome } from "../app-homes.ts";
import { useChosenSources } from "./chosen-sources.ts";
import { ImportChosen } from "./import-chosen.tsx";
import { ScanPanel } from "./scan-panel.tsx";
import { SourceGroup } from "./source-group.tsx";
import { holdsHome, useFoundHomes } from "./use-found-homes.ts";
import { useLatestScan } from "./use-scan.ts";

/** No search has this number. */
const NO_SCAN = 0;

/**
 * All on this computer that is in the vault or could be: what programs keep, and what lies in the user's folders. It can be
 * long, and stands beside imports of which there is news all the time.
 */
export const FoundSources = memo(function FoundSources() {
  const homes = useFoundHomes();
  const datastores = useDatastores().data;
  const { data: scan = null, isPending } = useLatestScan();
  const scanId = scan?.scanId ?? NO_SCAN;
  const { findingIds, homes: chosenHomes } = useChosenSources(scanId);
  const section = useRef<HTMLElement>(null);
  useFocusKept(section, findingIds.length + chosenHomes.length);
  if (!datastores || isPending) return null;
  const holderOf = (home: AppHome) => datastores.find((each) => holdsHome(each, home));
  const { known = [], unknown = [] } = Object.groupBy(homes, (home) =>
    holderOf(home) ? "known" : "unknown",
  );
  return (
    <section ref={section} tabIndex={-1} aria-labelledby="found-sources" className="mb-9 outline-none">
      <h2 id="found-sources" className="mb-2 font-semibold">
        Found on this computer
      </h2>
      <ScanPanel scan={scan} />
      <SourceGroup title="New" group="new" scanId={scanId} homes={unknown} />
      <SourceGroup title="Changed since their import" group="update" scanId={scanId} />
      <SourceGroup title="Perhaps in this vault already" group="choose" scanId={scanId} />
      <SourceGroup
        title="In this vault"
        group="unchanged"
        scanId={scanId}
        homes={known}
        holderOf={holderOf}
        isFolded
      />
      <SourceGroup title="Ignored" group="ignored" scanId={scanId} isFolded />
      <ImportChosen scanId={scanId} />
    </section>
  );
});
