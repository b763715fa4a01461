import { FolderSearch, Search } from "lucide-react";
import { countOf, formatCount } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { Moment } from "../../primitives/moment.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { chooseFolder } from "../../vaults/folders.ts";
import { type LatestScan, type StartScan, search, useStartScan, useStopScan } from "./use-scan.ts";

/** Begins with the question that a new vault raises. */
export function SearchButton() {
  const start = useStartScan();
  return (
    <Button icon={Search} busy={start.isPending} onClick={() => search(start)}>
      What do I have on this computer?
    </Button>
  );
}

/** How the latest search goes or went, and the way to another one. */
export function ScanPanel({ scan }: { scan: LatestScan | null }) {
  const start = useStartScan();
  const stop = useStopScan();
  if (scan?.status === "scanning") {
    const { scanId, scannedCount, foundCount } = scan;
    // The panel stays for the next search, which has not been stopped yet.
    const isStopping = !stop.isError && stop.variables?.scanId === scanId;
    return (
      <div className="flex items-center gap-4 rounded-xl bg-surface-1 p-4 dark:bg-surface-2">
        <div className="min-w-0 flex-1">
          <p role="status">
            Looking through {describePlaces(scan)}: {formatCount(foundCount)} found so far, among{" "}
            {countOf(scannedCount, "file")}
          </p>
          <Progress label="Search for sources" className="mt-2" />
        </div>
        <Button size="small" busy={isStopping} onClick={() => stop.mutate({ scanId })}>
          Stop
        </Button>
      </div>
    );
  }
  return (
    <div className="flex flex-wrap items-center gap-2">
      <p className={cx("text-text-secondary", scan ? "min-w-60 flex-1" : "w-full")}>
        {scan ? (
          <>
            {describeEnd(scan)} <Moment at={scan.endedMs ?? scan.startedMs} />.{describeSkipped(scan)} Packed
            exports are not looked into: drop them onto this window as they are.
          </>
        ) : (
          "Kestrune can look through your folders for calendars, contacts, mail archives (.mbox, .pst) and notes from Apple, Evernote and Roam. Nothing leaves this computer."
        )}
      </p>
      {scan ? (
        <Button icon={Search} busy={start.isPending} onClick={() => search(start)}>
          Search again
        </Button>
      ) : (
        <SearchButton />
      )}
      <Button icon={FolderSearch} onClick={() => searchFolder(start)}>
        Search a folder
      </Button>
    </div>
  );
}

async function searchFolder(start: StartScan): Promise<void> {
  try {
    const folder = await chooseFolder();
    if (folder !== null) search(start, [folder]);
  } catch (error) {
    notify("error", explainBriefly(error));
  }
}

const describePlaces = ({ rootPaths }: LatestScan): string => rootPaths.map((path) => `“${path}”`).join(", ");

function describeEnd(scan: LatestScan): string {
  const found = countOf(scan.foundCount, "file");
  const places = describePlaces(scan);
  if (scan.status === "completed") return `${found} found in ${places}`;
  if (scan.status === "cancelled") return `${found} found in ${places} before the search was stopped`;
  return `The search through ${places} broke off`;
}

const describeSkipped = ({ skippedRoots = 0 }: LatestScan): string =>
  skippedRoots > 0 ? ` ${countOf(skippedRoots, "folder")} could not be entered for lack of permission.` : "";
