import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { goTo } from "../routing/route.ts";

/** Leads to the entries of a source, or to what is to be known about it. */
export const goToSource = ({ _id }: Pick<UiDatastore, "_id">, view?: "about" | "history"): void =>
  goTo(`/${view ? "sources" : "browse"}/${_id}`);
