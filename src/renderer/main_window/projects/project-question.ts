import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";

export interface NewProjectQuestion {
  readonly kind: "create";
  /** What the project covers from the start. */
  readonly source?: UiDatastore;
  /** What is added to it. */
  readonly collection?: ListedCollection;
}

/** What the user is asked about projects, wherever they chose it. */
export type ProjectQuestion =
  NewProjectQuestion | { readonly kind: "rename" | "delete"; readonly project: ProjectResponse };

export const projectQuestion = new Store<ProjectQuestion | null>(null);

export const askAboutProject = (question: ProjectQuestion): void =>
  onceFocusReturned(() => projectQuestion.set(question));
