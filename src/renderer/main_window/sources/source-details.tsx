/*
 * Shows the page of one source, found by its id among the datastores of the vault. SourceDetails
 * picks what to render: an event of the history, the source itself, a notice that it is not there,
 * or a loading or error screen. Details lays out the page and hands the same datastore to each
 * part, which reads what else it needs by itself. Names and descriptions are edited in place and
 * saved with the id of the current vault.
 */
import { BookOpen, Ellipsis, SearchX } from "lucide-react";
import { Suspense } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useDeeds } from "../deeds/use-deeds.ts";
import { SourceExport } from "../exports/source-export.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { lazyPart } from "../primitives/lazy-part.ts";
import { Menu } from "../primitives/menu.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Section } from "../primitives/section.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { SourceSpace } from "../storage/source-space.tsx";
import { AssistantAccess } from "./assistant-access.tsx";
import { describeSource, renameSource } from "./change-source.ts";
import { EditableText } from "./editable-text.tsx";
import { SourceEvent } from "./history/source-event.tsx";
import { SourceHistory } from "./history/source-history.tsx";
import { IconPicker } from "./icon-picker.tsx";
import { SourceFacts } from "./source-facts.tsx";
import { SourceFiles } from "./source-files.tsx";
import { goToSource } from "./source-place.ts";
import { SourceSchedule } from "./source-schedule.tsx";
import { StateNotice } from "./state-notice.tsx";
import { useDetailsCommands } from "./use-details-commands.ts";
import { useSourceState } from "./use-source-state.ts";

/**
 * Its code is loaded when first rendered, which happens for Evernote sources alone. The Suspense
 * around it has no fallback, so its place stays empty until then.
 */
const EvernoteTagsTab = lazyPart(() => import("./evernote-tags-tab.tsx"));

/** A source, or what one event of its history did to it. */
export function SourceDetails({ id, eventId }: { id: string; eventId?: number | undefined }) {
  const { data: datastores, isError, error, refetch } = useDatastores();
  // The id comes in as a string, so _id is turned into one before they are compared.
  const datastore = datastores?.find(({ _id }) => String(_id) === id);
  // Needs the source to be found first: an event of an unknown source ends at NotFound like the
  // source itself.
  if (datastore && eventId !== undefined) return <SourceEvent datastore={datastore} eventId={eventId} />;
  if (datastore) return <Details datastore={datastore} />;
  // Tested before isError, so a list that was read earlier still counts when reading it again
  // fails. Without this order, such a failure would replace a page that can be shown.
  if (datastores) return <NotFound />;
  // Reached only while there is no list at all, either because it is still being read or because
  // reading failed.
  return (
    <Screen title="Source">
      {isError ? (
        <Problem what="The source could not be read." error={error} onRetry={refetch} />
      ) : (
        <SkeletonLines />
      )}
    </Screen>
  );
}

const NotFound = () => (
  <Screen title="Source" width="full">
    <EmptyState
      icon={SearchX}
      title="This source is not in the vault"
      actions={<Button onClick={() => goTo("/sources")}>All sources</Button>}
    >
      It was deleted, or belongs to another vault.
    </EmptyState>
  </Screen>
);

/**
 * Both editable texts are keyed by the GUID, so going from one source to another starts them
 * afresh instead of carrying over what was being typed. Their draft keys add the field, as in
 * "<guid>:name" and "<guid>:description", which keeps the two drafts of a source apart.
 */
function Details({ datastore }: { datastore: UiDatastore }) {
  const { _id, guid, name, description } = datastore;
  const vault = useVault();
  const state = useSourceState(datastore);
  // Covers a deletion that is running and one that stopped halfway. In both, Open and the export
  // are left out, while the menu, the facts and the history stay. Without a state this is false,
  // and everything is offered.
  const isGoing = state?.kind === "deleting" || state?.kind === "half-deleted";
  const menu = useDeeds("source", datastore);
  useDetailsCommands(datastore);
  return (
    <Screen
      title={name}
      heading={
        <span className="flex items-center gap-2">
          <IconPicker datastore={datastore} />
          <span className="min-w-0 flex-1 pl-1.5">
            <EditableText
              key={guid}
              label="Name"
              value={name}
              isRequired
              draftKey={`${guid}:name`}
              onSave={(text) => renameSource(vault.id, datastore, text)}
            />
          </span>
        </span>
      }
      actions={
        <>
          {!isGoing && (
            <Button kind="primary" icon={BookOpen} onClick={() => goToSource(datastore)}>
              Open
            </Button>
          )}
          <Menu groups={menu}>
            <IconButton icon={Ellipsis} label="More" />
          </Menu>
        </>
      }
    >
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
      <div className="grid gap-x-14 gap-y-10 lg:grid-cols-[minmax(0,1fr)_18rem]">
        <div className="flex flex-col gap-8 lg:order-last">
          <Section title="About">
            <SourceFacts datastore={datastore} />
          </Section>
          <SourceSchedule datastore={datastore} />
          {!isGoing && <SourceExport datastore={datastore} />}
          <Section title="Assistant">
            <AssistantAccess datastore={datastore} />
          </Section>
        </div>
        <div className="flex min-w-0 flex-col gap-10">
          <SourceHistory datastore={datastore} />
          {datastore.datasourceName === "evernote" && (
            <Suspense>
              <EvernoteTagsTab datastore={datastore} />
            </Suspense>
          )}
          <SourceFiles datastore={datastore} />
          <SourceSpace datastore={datastore} />
        </div>
      </div>
    </Screen>
  );
}
