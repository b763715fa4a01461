import type { LucideIcon } from "lucide-react";
import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type { AnyAnswer } from "../ask/transcript/any-answer.ts";
import type { AnyFile, ChosenFiles } from "../content/media/any-file.ts";
import type { AnyEntry, ChosenEntries } from "../reading/chosen-entries.ts";

/** The kinds of things that have a menu, also where several were selected. */
export interface Things {
  /** Or a part of one. */
  readonly entry: AnyEntry;
  /** `fetchChosen` tells which they are. */
  readonly entries: ChosenEntries;
  readonly source: UiDatastore;
  readonly sources: readonly UiDatastore[];
  readonly project: ProjectResponse;
  readonly projects: readonly ProjectResponse[];
  readonly collection: ListedCollection;
  readonly collections: readonly ListedCollection[];
  readonly conversation: AgentThreadSummary;
  readonly conversations: readonly AgentThreadSummary[];
  readonly answer: AnyAnswer;
  readonly file: AnyFile;
  readonly files: ChosenFiles;
}

/** Something that people can do with a thing, wherever they meet it. */
export interface Deed {
  readonly label: string;
  readonly icon: LucideIcon;
  readonly danger?: true;
  /** What it does, for each kind of thing with which it can be done. */
  readonly does: { readonly [Kind in keyof Things]?: (thing: Things[Kind]) => void };
  /** Where it depends on the thing. */
  readonly unless?: { readonly [Kind in keyof Things]?: (thing: Things[Kind]) => boolean };
}
