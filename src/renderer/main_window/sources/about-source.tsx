/*
 * Lays out what is known about one source: an editable description with notices below it, then two
 * columns, one for facts, schedule, export and assistant access, the other for history, files and
 * space. The same datastore goes to each part, and the component keeps no copy of it. A wish to
 * see the history arrives through the isHistoryWanted store; an effect answers it by moving the
 * focus there and then clears the wish.
 */
import { Suspense, useEffect, useRef } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { SourceExport } from "../exports/source-export.tsx";
import { lazyPart } from "../primitives/lazy-part.ts";
import { Section } from "../primitives/section.tsx";
import { useVault } from "../queries/vault-context.ts";
import { CrowdedNotice } from "../storage/crowded-notice.tsx";
import { SourceSpace } from "../storage/source-space.tsx";
import { AssistantAccess } from "./assistant-access.tsx";
import { describeSource } from "./change-source.ts";
import { EditableText } from "./editable-text.tsx";
import { SourceHistory } from "./history/source-history.tsx";
import { isBeingDeleted } from "./source-abilities.ts";
import { SourceFacts } from "./source-facts.tsx";
import { SourceFiles } from "./source-files.tsx";
import { isHistoryWanted } from "./source-place.ts";
import { SourceSchedule } from "./source-schedule.tsx";
import { StateNotice } from "./state-notice.tsx";

/**
 * Rendered for "evernote" sources alone, so its code sits behind a dynamic import and other
 * sources do without it.
 */
const EvernoteTagsTab = lazyPart(() => import("./evernote-tags-tab.tsx"));

/** What is to be known about a source, besides what it holds. */
export default function AboutSource({ datastore }: { readonly datastore: UiDatastore }) {
  const { guid, description } = datastore;
  const vault = useVault();
  const history = useRef<HTMLDivElement>(null);
  const isWanted = useStore(isHistoryWanted);
  // The container of the history is rendered unconditionally, so its ref is set by the time an
  // effect runs. This serves a wish made before the page opens as well as one made while it is
  // open.
  useEffect(() => {
    if (!isWanted) return;
    history.current!.focus();
    // The wish is used up here. Left at true, it would take the focus again on the next visit, and
    // setting it to true once more would change nothing and so not run the effect.
    isHistoryWanted.set(false);
  }, [isWanted]);
  // The guid as key gives each source a text field of its own, so unsaved state doesn't move along
  // to the next source.
  return (
    <>
      <div className="-mt-1 mb-6 max-w-2xl text-text-secondary">
        <EditableText
          key={guid}
          label="Description"
          value={description}
          placeholder="Add a description"
          isMultiline
          draftKey={`${guid}:description`}
          onSave={(text) => describeSource(vault.id, datastore, text)}
        />
      </div>
      <StateNotice datastore={datastore} />
      <CrowdedNotice datastore={datastore} />
      <div className="grid gap-x-14 gap-y-10 lg:grid-cols-[minmax(0,1fr)_18rem]">
        <div className="flex flex-col gap-8 lg:order-last">
          <Section title="Facts">
            <SourceFacts datastore={datastore} />
          </Section>
          <SourceSchedule datastore={datastore} />
          {!isBeingDeleted(datastore) && <SourceExport datastore={datastore} />}
          <Section title="Assistant">
            <AssistantAccess datastore={datastore} />
          </Section>
        </div>
        <div className="flex min-w-0 flex-col gap-10">
          <div ref={history} tabIndex={-1} className="outline-none">
            <SourceHistory datastore={datastore} />
          </div>
          {datastore.datasourceName === "evernote" && (
            <Suspense>
              <EvernoteTagsTab datastore={datastore} />
            </Suspense>
          )}
          <SourceFiles datastore={datastore} />
          <SourceSpace datastore={datastore} />
        </div>
      </div>
    </>
  );
}
