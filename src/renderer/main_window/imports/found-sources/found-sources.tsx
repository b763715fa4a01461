import { useDatastores } from "../../queries/datastores.ts";
import { HomeRow, holdsHome } from "./home-row.tsx";
import { ImportChosen } from "./import-chosen.tsx";
import { ScanPanel } from "./scan-panel.tsx";
import { SourceGroup } from "./source-group.tsx";
import { useFoundHomes } from "./use-found-homes.ts";
import { useLatestScan } from "./use-scan.ts";

/** No search has this number. */
const NO_SCAN = 0;

/** All on this computer that is in the vault or could be: what programs keep, and what lies in the user's folders. */
export function FoundSources() {
  const homes = useFoundHomes();
  const datastores = useDatastores().data;
  const { data: scan } = useLatestScan();
  if (!datastores || scan === undefined) return null;
  const holderOf = (home: (typeof homes)[number]) => datastores.find((each) => holdsHome(each, home));
  const newHomes = homes.filter((home) => !holderOf(home));
  const knownHomes = homes.filter(holderOf);
  const toRows = (rows: typeof homes) =>
    rows.length > 0 && rows.map((home) => <HomeRow key={home.path} home={home} datastore={holderOf(home)} />);
  const scanId = scan?.scanId ?? NO_SCAN;
  return (
    <section aria-labelledby="found-sources" className="mb-9">
      <h2 id="found-sources" className="mb-2 font-semibold">
        Found on this computer
      </h2>
      <ScanPanel scan={scan} />
      <SourceGroup title="New" group="new" scanId={scanId} homes={newHomes}>
        {toRows(newHomes)}
      </SourceGroup>
      <SourceGroup title="Changed since their import" group="update" scanId={scanId} />
      <SourceGroup title="Perhaps in this vault already" group="choose" scanId={scanId} />
      <SourceGroup title="In this vault" group="unchanged" scanId={scanId} isFolded>
        {toRows(knownHomes)}
      </SourceGroup>
      <SourceGroup title="Ignored" group="ignored" scanId={scanId} isFolded />
      <ImportChosen scanId={scan?.scanId} />
    </section>
  );
}
