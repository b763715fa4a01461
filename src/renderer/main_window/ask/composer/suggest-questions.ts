/*
 * Builds up to three suggested questions from the latest entries, the sources and the projects
 * that fit a scope. The contents are first narrowed to the scope, then one candidate of each sort
 * is picked, and a sort without a candidate is left out. A suggestion can carry an attachment or a
 * scope besides its text, so that choosing it also sets what the question is about.
 */
import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import type { Attachment } from "./attachment.ts";
import { EVERYTHING, type Scope } from "./scope.ts";

export interface Suggestion {
  readonly text: string;
  readonly attachments?: readonly Attachment[];
  readonly scope?: Scope;
}

interface Contents {
  /** The entries that were written last. */
  readonly latest: readonly Pick<
    UiBlock,
    "_id" | "content" | "metadata" | "datastoreId" | "datasourceId" | "datasourceName"
  >[];
  readonly sources: readonly Pick<UiDatastore, "_id" | "name" | "datasourceName" | "blockCount">[];
  readonly projects: readonly Pick<ProjectResponse, "_id" | "name">[];
}

const LONGEST_TITLE = 48;

/** Each about something else that is there: the latest entry, the largest source, a project. */
export function suggestQuestions(contents: Contents, scope: Scope = EVERYTHING): readonly Suggestion[] {
  const { latest, projects, ...within } = keepWithin(contents, scope);
  // Nobody wants a summary summed up.
  const sources = within.sources.filter(({ datasourceName }) => datasourceName !== DERIVED_DATASOURCE);
  // The latest entries aren't narrowed by keepWithin, so the check of the source does it here. It
  // also leaves out entries of derived sources, which were filtered away above.
  const entry = latest.find(
    (each) => isTelling(titleOf(each)) && sources.some(({ _id }) => _id === each.datastoreId),
  );
  // Counts of 12, 90 and 40 pick the source with 90. toSorted copies, so the caller's array keeps
  // its order, and an empty list gives undefined.
  const [largest] = sources.toSorted((one, other) => other.blockCount - one.blockCount);
  const [project] = projects;
  return [
    ...(entry ? [aboutEntry(entry)] : []),
    ...(largest ? [aboutSource(largest)] : []),
    ...(project ? [{ text: `What is still open in ${project.name}?`, scope: inProject(project) }] : []),
  ];
}

function keepWithin(contents: Contents, scope: Scope): Contents {
  const { latest, sources, projects } = contents;
  if (scope.kind === "everything") return contents;
  if (scope.kind === "project") {
    // No sources remain for a project, so neither an entry nor a source is suggested, only the
    // project's own question.
    return { latest, sources: [], projects: projects.filter(({ _id }) => _id === scope.id) };
  }
  return { latest, sources: sources.filter(({ _id }) => scope.ids.includes(_id)), projects: [] };
}

function aboutEntry(entry: Contents["latest"][number]): Suggestion {
  const name = titleOf(entry);
  // The pair holds the word for one entry first and the word for many second; aboutSource takes
  // the second.
  const [what] = kindOf(entry.datasourceName).entry;
  const source = { _id: entry.datastoreId, datasourceId: entry.datasourceId };
  return {
    text: `Sum up “${name}”`,
    attachments: [{ kind: "entry", id: String(entry._id), name, what, source }],
  };
}

function aboutSource({ _id, name, datasourceName }: Contents["sources"][number]): Suggestion {
  const [, many] = kindOf(datasourceName).entry;
  return {
    text: `Which topics come up most in my ${many} from ${name}?`,
    scope: { kind: "sources", ids: [_id] },
  };
}

const inProject = ({ _id }: Pick<ProjectResponse, "_id">): Scope => ({ kind: "project", id: _id });

/**
 * A title of 48 characters still counts, one of 49 doesn't.
 */
const isTelling = (title: string): boolean => title !== "Untitled" && title.length <= LONGEST_TITLE;
