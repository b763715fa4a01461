/*
 * Defines what can be done with each kind of thing, as one table in groups. For a kind, `does`
 * holds the handler and `unless` the test that rules the deed out for a particular thing; a kind
 * missing from `does` doesn't have the deed at all. The predicates before the table are shared by
 * these tests. Most handlers only shape the thing into the arguments of an imported function, and
 * tests and handlers read the current access and vault when they are called, not when the table is
 * built.
 */
import {
  Archive,
  ArchiveRestore,
  Blend,
  BookOpen,
  Columns2,
  Copy,
  Download,
  ExternalLink,
  Eye,
  EyeOff,
  FileInput,
  FileText,
  FolderInput,
  FolderKanban,
  FolderOpen,
  FolderOutput,
  GraduationCap,
  History,
  Info,
  Languages,
  Link,
  ListPlus,
  MessageCircleQuestionMark,
  PackagePlus,
  Pencil,
  RefreshCw,
  RotateCcw,
  RotateCw,
  Sparkles,
  TextSearch,
  Trash2,
} from "lucide-react";
import { explainFixedAccess, explainFixedName } from "../../../../shared/augmentation/derived-sources.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { canCopyFile } from "../../../../shared/copied-files.ts";
import { askAboutEntries, askAboutEntriesOf, askWithin } from "../ask/composer/ask-about.ts";
import { setAllArchived, setArchived } from "../ask/conversations/change-conversation.ts";
import { askAboutConversation } from "../ask/conversations/conversation-question.ts";
import { lookBackAt } from "../ask/looking-back/looked-at-answer.ts";
import { copyAnswer } from "../ask/transcript/copy-answer.ts";
import { archiveCollection, unarchiveCollection } from "../collections/change-collection.ts";
import { askAboutCollection } from "../collections/collection-question.ts";
import {
  copyContent,
  openInProgram,
  saveCopies,
  saveCopy,
  showInFolder,
} from "../content/media/file-deeds.ts";
import { askToExport } from "../exports/export-request.ts";
import { packCollection } from "../packages/pack-collection.ts";
import { packProject } from "../packages/pack-project.ts";
import { packEntries } from "../packages/package-request.ts";
import { archiveProject, unarchiveProject } from "../projects/change-project.ts";
import { askAboutProject } from "../projects/project-question.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { type ChosenEntries, chooseOne } from "../reading/chosen-entries.ts";
import { copyLink, copyText } from "../reading/document/copy-entry.ts";
import { suggestFor } from "../reading/suggestions/suggestion-request.ts";
import { writeAbout } from "../reading/written-texts/text-request.ts";
import { goTo } from "../routing/route.ts";
import { changeAccess, findClosed } from "../sources/ai-access.ts";
import { showSourceFolder } from "../sources/show-source-folder.ts";
import { canBeRepaired, canBeUpdated, isBeingDeleted, isFetchedHere } from "../sources/source-abilities.ts";
import { goToAbout, goToEntries, goToHistory } from "../sources/source-place.ts";
import { askToDelete, askToRename, askToRepair } from "../sources/source-question.ts";
import type { Deed, Things } from "./deed.ts";

/** What can be done with several entries can be done with one. */
const withEntries = (act: (entries: ChosenEntries) => void): Deed["does"] => ({
  entries: act,
  // Wraps the one entry as a choice, so that `act` gets the same shape for both kinds. The result
  // is spread into `does`, next to the handlers for other kinds.
  entry: (entry) => act(chooseOne(entry)),
});

const idsOf = (sources: Things["sources"]): number[] => sources.map(({ _id }) => _id);
/**
 * Rules out asking, packing and exporting, which would have nothing to work on.
 */
const isEmpty = ({ itemCount }: ListedCollection): boolean => itemCount === 0;
/**
 * Rules out checking and comparing an answer that carries no id of its run.
 */
const hasNoRun = ({ executionId }: Things["answer"]): boolean => executionId === undefined;
const isArchived = ({ status }: Things["project" | "collection" | "conversation"]): boolean =>
  status === "archived";
/**
 * Tests for its own status instead of negating `isArchived`; a thing with any other status would
 * be neither.
 */
const isActive = ({ status }: Things["project" | "collection" | "conversation"]): boolean =>
  status === "active";
/** A closed kind closes all its sources. */
const canSwitchAccess = ({ datasourceId }: Things["source"]): boolean =>
  findClosed()?.kinds.has(datasourceId) === false;
/**
 * Compares with false because `findClosed()` may give nothing. The result is then undefined, which
 * counts as not readable here. `canSwitchAccess` fails in that case too, so neither access deed is
 * offered before it is known what is closed.
 */
const mayRead = ({ _id }: Things["source"]): boolean => findClosed()?.sources.has(_id) === false;
/**
 * A source can be closed if its kind is open, it is readable now, and nothing fixes its access.
 * The last test gets the access it would have afterwards, "denied".
 */
const canClose = (source: Things["source"]): boolean =>
  canSwitchAccess(source) && mayRead(source) && !explainFixedAccess(source, "denied");
/**
 * The counterpart of `canClose`. The two demand opposite results of `mayRead`, so a source has at
 * most one of them.
 */
const canAdmit = (source: Things["source"]): boolean =>
  canSwitchAccess(source) && !mayRead(source) && !explainFixedAccess(source, "allowed");
/**
 * Serves both update deeds, which differ in their label and in whether the source is fetched here.
 * It only leads to the import page with the source's id.
 */
const update = ({ _id }: Things["source"]): void => goTo("/imports/new", { source: _id });

/**
 * All that people can do with things, in the order of the menus, which draw a line between the groups.
 * A new deed is added here and nowhere else: menus and commands are made of this list. Where it opens a new dialog, that
 * has its own line in `DIALOGS`.
 */
export const DEEDS: readonly (readonly Deed[])[] = [
  [
    { label: "Open", icon: BookOpen, does: { source: goToEntries }, unless: { source: isBeingDeleted } },
    { label: "About", icon: Info, does: { source: goToAbout } },
    { label: "Show history", icon: History, does: { source: goToHistory } },
    { label: "Open in its program", icon: ExternalLink, does: { file: openInProgram } },
    { label: "Show in folder", icon: FolderOpen, does: { file: showInFolder, source: showSourceFolder } },
    {
      label: "Show where it is used",
      icon: TextSearch,
      does: { file: ({ onShowUse }) => onShowUse?.() },
      unless: { file: ({ onShowUse }) => !onShowUse },
    },
  ],
  [
    {
      label: "Import as a source of its own",
      icon: FileInput,
      does: { file: ({ onImport }) => onImport?.() },
      unless: { file: ({ onImport }) => !onImport },
    },
    {
      label: "Ask about this",
      icon: MessageCircleQuestionMark,
      does: {
        ...withEntries(askAboutEntries),
        // One source is asked about as a list of one, in the same form as a selection.
        source: ({ _id }) => askWithin({ kind: "sources", ids: [_id] }),
        sources: (sources) => askWithin({ kind: "sources", ids: idsOf(sources) }),
        // A project is passed by its own id, not as a list of its sources.
        project: ({ _id }) => askWithin({ kind: "project", id: _id }),
        collection: askAboutEntriesOf,
      },
      unless: {
        source: isBeingDeleted,
        // A single source that is being deleted rules out the whole selection; it isn't skipped.
        // The handler can therefore pass on all ids unfiltered.
        sources: (sources) => sources.some(isBeingDeleted),
        collection: isEmpty,
      },
    },
    { label: "Find similar", icon: Blend, does: { entry: ({ _id }) => goTo("/search", { near: _id }) } },
    { label: "Sum up or translate", icon: Languages, does: withEntries(writeAbout) },
    { label: "Suggest a title and labels", icon: Sparkles, does: withEntries(suggestFor) },
    {
      label: "Ask again",
      icon: RotateCw,
      does: { answer: ({ onAskAgain }) => onAskAgain?.() },
      unless: { answer: ({ onAskAgain }) => !onAskAgain },
    },
    {
      label: "Check this answer",
      icon: GraduationCap,
      does: { answer: (answer) => lookBackAt(answer, "grade") },
      unless: { answer: hasNoRun },
    },
    {
      label: "Compare with another answer",
      icon: Columns2,
      does: { answer: (answer) => lookBackAt(answer, "compare") },
      unless: { answer: hasNoRun },
    },
  ],
  [
    {
      label: "Add to a collection",
      icon: ListPlus,
      does: withEntries((entries) => askAboutCollection({ kind: "fill", entries })),
    },
    {
      label: "Add to a project",
      icon: FolderInput,
      does: { collection: (collection) => askAboutCollection({ kind: "link", collection }) },
    },
    {
      label: "New project about this",
      icon: FolderKanban,
      does: { source: (source) => askAboutProject({ kind: "create", source }) },
      unless: { source: isBeingDeleted },
    },
    {
      label: "Pack for an AI program",
      icon: PackagePlus,
      does: { ...withEntries(packEntries), project: packProject, collection: packCollection },
      unless: { collection: isEmpty },
    },
    {
      label: "Export",
      icon: FolderOutput,
      does: {
        ...withEntries((entries) => askToExport({ entries })),
        // The key tells `askToExport` what kind of thing it gets, so it has to differ between
        // entries, sources, projects and collections.
        source: (datastore) => askToExport({ datastore }),
        // A selection of one is exported just like a single source: one source gives `{ datastore
        // }`, two give `{ sources }`. The length check is what makes the `!` hold.
        sources: (sources) => askToExport(sources.length === 1 ? { datastore: sources[0]! } : { sources }),
        project: (project) => askToExport({ project }),
        collection: (collection) => askToExport({ collection }),
      },
      unless: {
        source: isBeingDeleted,
        // As with asking, one source that is being deleted rules out exporting the selection.
        sources: (sources) => sources.some(isBeingDeleted),
        collection: isEmpty,
      },
    },
  ],
  [
    {
      label: "Copy text",
      icon: Copy,
      does: { entry: (entry) => copyText(entry, "text"), answer: copyAnswer },
      unless: { answer: ({ text }) => text === "" },
    },
    { label: "Copy as Markdown", icon: FileText, does: { entry: (entry) => copyText(entry, "markdown") } },
    { label: "Copy link", icon: Link, does: { entry: copyLink } },
    {
      label: "Copy",
      icon: Copy,
      does: { file: copyContent },
      unless: { file: ({ fileName }) => !canCopyFile(fileName) },
    },
    { label: "Save a copy…", icon: Download, does: { file: saveCopy } },
    { label: "Save copies…", icon: Download, does: { files: saveCopies } },
  ],
  [
    {
      label: "Rename",
      icon: Pencil,
      does: {
        source: askToRename,
        // Renaming goes through the question of each kind, which is told by `kind` what to ask.
        project: (project) => askAboutProject({ kind: "rename", project }),
        // For a collection the kind is "describe", not "rename" as for projects and conversations.
        collection: (collection) => askAboutCollection({ kind: "describe", collection }),
        conversation: (thread) => askAboutConversation({ kind: "rename", thread }),
      },
      unless: { source: (source) => isBeingDeleted(source) || explainFixedName(source) !== undefined },
    },
    {
      label: "Update now",
      icon: RefreshCw,
      does: { source: update },
      unless: { source: (source) => !canBeUpdated(source) || !isFetchedHere(source) },
    },
    {
      label: "Update from a newer export",
      icon: RefreshCw,
      does: { source: update },
      unless: { source: (source) => !canBeUpdated(source) || isFetchedHere(source) },
    },
    {
      label: "Repair",
      icon: RotateCcw,
      does: { source: askToRepair },
      unless: { source: (source) => !canBeRepaired(source) },
    },
    {
      label: "Keep from the assistant",
      icon: EyeOff,
      does: {
        // Needs no check of its own, since `unless` has already ruled out a source that can't be
        // closed.
        source: ({ _id }) => changeAccess({ of: "sources", ids: [_id], mayRead: false }),
        // A mixed selection is allowed, and only the sources that can be closed are changed: of
        // five with two already closed, at most three ids are passed. `unless` asks for at least
        // one, so the list isn't empty.
        sources: (sources) =>
          changeAccess({ of: "sources", ids: idsOf(sources.filter(canClose)), mayRead: false }),
      },
      unless: { source: (source) => !canClose(source), sources: (sources) => !sources.some(canClose) },
    },
    {
      label: "Let the assistant read this",
      icon: Eye,
      does: {
        // The same call as for closing, with `mayRead` turned around.
        source: ({ _id }) => changeAccess({ of: "sources", ids: [_id], mayRead: true }),
        // Filters by `canAdmit`, so that sources that are readable already, have a closed kind or
        // have fixed access are left alone. A mixed selection can thus offer both access deeds,
        // each for its own part.
        sources: (sources) =>
          changeAccess({ of: "sources", ids: idsOf(sources.filter(canAdmit)), mayRead: true }),
      },
      unless: { source: (source) => !canAdmit(source), sources: (sources) => !sources.some(canAdmit) },
    },
    {
      label: "Archive",
      icon: Archive,
      does: {
        // The vault is looked up when the deed is done. Reading it once for the whole table would
        // keep the vault that was active at loading, even after a switch.
        project: (project) => archiveProject(activeVaultId(), project),
        // Starts one call per project without waiting for the one before; `void` marks that the
        // results are dropped on purpose.
        projects: (projects) => projects.forEach((project) => void archiveProject(activeVaultId(), project)),
        collection: (collection) => archiveCollection(activeVaultId(), collection),
        // Goes one by one like the projects, because `archiveCollection` takes a single
        // collection.
        collections: (collections) =>
          collections.forEach((collection) => void archiveCollection(activeVaultId(), collection)),
        // Conversations take no vault id here, and the same function brings them back when given
        // false.
        conversation: (thread) => setArchived(thread, true),
        // The whole list goes into one call, unlike projects and collections.
        conversations: (threads) => setAllArchived(threads, true),
      },
      unless: {
        project: isArchived,
        collection: isArchived,
        conversation: isArchived,
        // Offered as long as one project isn't archived yet. Of three with two archived, all three
        // are passed on, so archiving also meets projects that are archived already.
        projects: (projects) => projects.every(isArchived),
        collections: (collections) => collections.every(isArchived),
        conversations: (threads) => threads.every(isArchived),
      },
    },
    {
      label: "Take out of the archive",
      icon: ArchiveRestore,
      does: {
        project: (project) => unarchiveProject(activeVaultId(), project),
        // Again one call per project, none waiting for another.
        projects: (projects) =>
          projects.forEach((project) => void unarchiveProject(activeVaultId(), project)),
        collection: (collection) => unarchiveCollection(activeVaultId(), collection),
        collections: (collections) =>
          collections.forEach((collection) => void unarchiveCollection(activeVaultId(), collection)),
        conversation: (thread) => setArchived(thread, false),
        // Hands over the list at once, as archiving does.
        conversations: (threads) => setAllArchived(threads, false),
      },
      unless: {
        project: isActive,
        collection: isActive,
        conversation: isActive,
        // The exact opposite of the test for archiving, so a selection gets one of the two deeds
        // and never both. Three projects of which two are archived get "Archive"; only when all
        // three are does this one appear.
        projects: (projects) => !projects.every(isArchived),
        collections: (collections) => !collections.every(isArchived),
        conversations: (threads) => !threads.every(isArchived),
      },
    },
  ],
  [
    {
      label: "Delete",
      icon: Trash2,
      danger: true,
      does: {
        // `askToDelete` takes a list, so a single source is wrapped; a selection goes in as it is.
        // Unlike most deeds for sources, this has no `unless`.
        source: (source) => askToDelete([source]),
        sources: askToDelete,
        // There is no handler for several projects, so a selection of them can't be deleted from
        // here.
        project: (project) => askAboutProject({ kind: "delete", project }),
        collection: (collection) => askAboutCollection({ kind: "delete", collection }),
        // A selection has a kind of its own that carries the whole list, so there is one question
        // for all and not one for each.
        collections: (collections) => askAboutCollection({ kind: "delete-several", collections }),
        conversation: (thread) => askAboutConversation({ kind: "delete", thread }),
        // Follows the collections: one call with all the conversations.
        conversations: (threads) => askAboutConversation({ kind: "delete-several", threads }),
      },
    },
  ],
];
