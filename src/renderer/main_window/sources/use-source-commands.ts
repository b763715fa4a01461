/*
 * Turns each source that isn't being deleted into two palette commands, one to read it and one to
 * see what is known about it.
 */
import { BookOpen, Info } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { returnTo } from "../routing/places.ts";
import { kindOf } from "./datasource-kinds.ts";
import { goToAbout } from "./source-place.ts";

/** Every source can be opened from the palette. */
export function useSourceCommands(datastores: readonly UiDatastore[]): void {
  // A source in deletion loses both commands at the next render, as the list is built anew each
  // time.
  useCommands(datastores.filter(({ status }) => status !== "deleting").flatMap(toCommands));
}

function toCommands(datastore: UiDatastore): Command[] {
  const { _id, name, datasourceName } = datastore;
  const group = "Sources";
  const keywords = kindOf(datasourceName).name;
  // The prefixes keep the two ids of one source apart, for example read-7 and about-7.
  return [
    {
      id: `read-${_id}`,
      title: name,
      group,
      keywords,
      icon: BookOpen,
      isPlace: true,
      run: () => returnTo(`/browse/${_id}`),
    },
    {
      id: `about-${_id}`,
      title: `About ${name}`,
      group,
      keywords,
      icon: Info,
      run: () => goToAbout(datastore),
    },
  ];
}
