import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";

/** What the user is asked about projects, wherever they chose it. */
export type ProjectQuestion =
  | { readonly kind: "create"; readonly source?: UiDatastore }
  | { readonly kind: "rename" | "delete"; readonly project: ProjectResponse };

export const projectQuestion = new Store<ProjectQuestion | null>(null);

export const askAboutProject = (question: ProjectQuestion): void =>
  onceFocusReturned(() => projectQuestion.set(question));
