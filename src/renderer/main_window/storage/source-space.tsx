/*
 * Measures one source and shows its three sizes, their sum and what could be freed of it.
 * SpaceOffers gets no vault here, so offers that concern the whole vault stay out.
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { Section } from "../primitives/section.tsx";
import { SpaceOffers } from "./space-offers.tsx";
import { SpaceParts } from "./space-parts.tsx";
import { useStorageUse } from "./storage-use.ts";

/** What the files of a source take on the disk. Nothing as long as nobody knows. */
export function SourceSpace({ datastore }: { datastore: UiDatastore }) {
  // The query is narrowed to this guid, so the first entry is the one wanted. While it loads or
  // after it failed there is no data, and the empty list leads to null below.
  const [source] = useStorageUse(datastore.guid).data?.datastores ?? [];
  if (!source) return null;
  const { attachmentBytes, archiveBytes, historyBytes } = source;
  return (
    <Section title="Space" note={formatBytes(attachmentBytes + archiveBytes + historyBytes)}>
      <SpaceParts bytesOf={{ attachments: attachmentBytes, archives: archiveBytes, history: historyBytes }} />
      <div className="mt-4">
        <SpaceOffers sources={[source]} />
      </div>
    </Section>
  );
}
