import { useState } from "react";
import { useStore } from "../bridge/store.ts";
import { countOf, formatBytes } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { DeletePreviewsDialog } from "./delete-previews-dialog.tsx";
import { FreeCopiesDialog, FreeUndoneDialog } from "./free-dialogs.tsx";
import { freeingStore } from "./freeing.ts";
import { FreeingNotice } from "./freeing-notice.tsx";
import { type MeasuredLinkPreviews, type MeasuredSource, sumSpare } from "./storage-use.ts";

/** Not worth a person's attention. */
const LEAST_OFFERED_BYTES = 100_000;

interface SpaceOffersProps {
  readonly sources: readonly MeasuredSource[];
  /** Those of the whole vault. */
  readonly linkPreviews?: MeasuredLinkPreviews;
}

/** What could be freed, with a button for each kind of thing. */
export function SpaceOffers({ sources, linkPreviews }: SpaceOffersProps) {
  const [asked, setAsked] = useState<"copies" | "previews" | MeasuredSource | null>(null);
  const isFreeing = useStore(freeingStore) !== null;
  const { allBytes: copyBytes } = sumSpare(sources);
  const undone = sources.flatMap((source) => {
    const bytes = (source.undone?.archiveBytes ?? 0) + (source.undone?.snapshotBytes ?? 0);
    return bytes >= LEAST_OFFERED_BYTES ? [{ source, bytes }] : [];
  });
  // However little they take: they tell where somebody has been.
  const { count: previewCount = 0, pictureBytes = 0 } = linkPreviews ?? {};
  const isNothing = copyBytes < LEAST_OFFERED_BYTES && undone.length === 0 && previewCount === 0;
  return (
    <div className="flex flex-col gap-3">
      <FreeingNotice />
      {!isFreeing && isNothing && <p className="text-text-tertiary">There is nothing to clear.</p>}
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
      {typeof asked === "object" && asked?.undone && (
        <FreeUndoneDialog source={asked} undone={asked.undone} onClose={() => setAsked(null)} />
      )}
    </div>
  );
}

interface OfferProps {
  readonly title: string;
  readonly hint: string;
  readonly label: string;
  readonly onAsk: () => void;
}

const Offer = ({ title, hint, label, onAsk }: OfferProps) => (
  <div className="flex flex-wrap items-start justify-between gap-x-6 gap-y-2">
    <div className="min-w-0 flex-[1_1_12rem]">
      <p className="font-medium wrap-anywhere">{title}</p>
      <p className="mt-0.5 text-text-tertiary">{hint}</p>
    </div>
    <Button onClick={onAsk}>{label}</Button>
  </div>
);
