/*
 * Turns measured storage into a list of offers and opens the matching dialog for the one that was
 * pressed. Sizes are first summed and held against thresholds, then each kind that passes gets its
 * offer. A single state value says which of the dialogs is open, so these never overlap; deleted
 * sources and replaced databases are handed to components of their own. A shared store tells
 * whether something is being freed already, which hides the offers that would start such work
 * again.
 */
import { useState } from "react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { DeletePreviewsDialog } from "./delete-previews-dialog.tsx";
import { DeletedSources } from "./deleted-sources.tsx";
import { FreeCopiesDialog, FreeUndoneDialog } from "./free-dialogs.tsx";
import { freeingStore } from "./freeing.ts";
import { FreeingNotice } from "./freeing-notice.tsx";
import { Offer } from "./offer.tsx";
import { ReplacedDatabases } from "./replaced-databases.tsx";
import { ShrinkDialog } from "./shrink-dialog.tsx";
import {
  LEAST_OFFERED_BYTES,
  type MeasuredSource,
  type MeasuredVault,
  sumSpare,
  sumUndone,
} from "./storage-use.ts";

/** Less isn't worth that changes have to wait. */
const LEAST_SHRUNK_BYTES = 100e6;

interface SpaceOffersProps {
  /**
   * Copies and undone imports are worked out from these alone; everything else that is offered
   * comes from the vault.
   */
  readonly sources: readonly MeasuredSource[];
  /** Only where all of its sources are shown. */
  readonly vault?: MeasuredVault;
}

/** What could be freed, with a button for each kind of thing. */
export function SpaceOffers({ sources, vault }: SpaceOffersProps) {
  // A word names a dialog that needs no further choice, while a source stands for the dialog about
  // its undone imports. As typeof null is "object" too, the check at the end reads undone with
  // "?." before it opens that one.
  const [asked, setAsked] = useState<"copies" | "previews" | "shrinking" | MeasuredSource | null>(null);
  // While this holds, copies, undone imports and shrinking are not offered, and neither is it said
  // that there is nothing to clear. Deleted sources, replaced databases and previews stay on show.
  const isFreeing = useStore(freeingStore) !== null;
  const { allBytes: copyBytes } = sumSpare(sources);
  // The threshold applies to each source by itself. One with 60,000 bytes of archives and 50,000
  // of snapshots comes to 110,000 and is offered; two sources with 60,000 each are not, though
  // they make 120,000 together.
  const undone = sources.flatMap((source) => {
    const bytes = sumUndone(source);
    return bytes >= LEAST_OFFERED_BYTES ? [{ source, bytes }] : [];
  });
  // However little they take: they tell where somebody has been.
  const { count: previewCount = 0, pictureBytes = 0 } = vault?.linkPreviews ?? {};
  // Without a vault these lists are empty and the counts are 0, so the offers for them vanish
  // without further checks.
  const deletedSources = vault?.deletedDatastores ?? [];
  const replaced = vault?.replacedDatabases ?? [];
  // Null below the threshold, which hides the offer and also closes its dialog if a new
  // measurement falls short while it is open.
  const shrinking = (vault?.shrinking?.spareBytes ?? 0) >= LEAST_SHRUNK_BYTES ? vault?.shrinking : null;
  // Has to follow the same conditions as the offers below, or the notice that nothing can be
  // cleared would contradict them. It may end up as an object or null, so use it only as a
  // condition.
  const isAnyOffered =
    copyBytes >= LEAST_OFFERED_BYTES ||
    [...undone, ...deletedSources, ...replaced].length + previewCount > 0 ||
    shrinking;
  // True without a vault or with a count of 0. If some sources could not be measured, nobody can
  // say that there is nothing to clear.
  const isAllMeasured = !vault?.failedCount;
  return (
    <div className="flex flex-col gap-3">
      <FreeingNotice />
      {!isFreeing && !isAnyOffered && isAllMeasured && (
        <p className="text-text-tertiary">There is nothing to clear.</p>
      )}
      {!isFreeing && copyBytes >= LEAST_OFFERED_BYTES && (
        <Offer
          title={`Up to ${formatBytes(copyBytes)} in copies of earlier states`}
          hint="You can still go back to each of them afterwards."
          label="Free space"
          onAsk={() => setAsked("copies")}
        />
      )}
      {!isFreeing &&
        undone.map(({ source, bytes }) => (
          <Offer
            key={source.guid}
            title={`${formatBytes(bytes)} in files that “${source.name}” no longer uses`}
            hint="They came with imports that were taken back."
            label="Delete them"
            onAsk={() => setAsked(source)}
          />
        ))}
      {!isFreeing && shrinking && (
        <Offer
          title={`${formatBytes(shrinking.spareBytes)} in the database are free`}
          hint="Its file can’t become smaller by itself."
          label="Shrink the database"
          onAsk={() => setAsked("shrinking")}
        />
      )}
      {deletedSources.length > 0 && <DeletedSources sources={deletedSources} />}
      {replaced.length > 0 && <ReplacedDatabases databases={replaced} />}
      {previewCount > 0 && (
        <Offer
          title="Previews of web pages"
          hint={`${countOf(previewCount, "page")}, with ${formatBytes(pictureBytes)} in pictures.`}
          label="Delete them"
          onAsk={() => setAsked("previews")}
        />
      )}
      {asked === "previews" && <DeletePreviewsDialog onClose={() => setAsked(null)} />}
      {asked === "copies" && <FreeCopiesDialog sources={sources} onClose={() => setAsked(null)} />}
      {asked === "shrinking" && shrinking && (
        <ShrinkDialog shrinking={shrinking} onClose={() => setAsked(null)} />
      )}
      {typeof asked === "object" && asked?.undone && (
        <FreeUndoneDialog source={asked} undone={asked.undone} onClose={() => setAsked(null)} />
      )}
    </div>
  );
}
