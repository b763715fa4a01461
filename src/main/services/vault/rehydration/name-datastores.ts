import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";

/** Their own names by their GUIDs. One that is not known is called as its kind, with a number from the second on. */
export function nameDatastores({ datastores, unpackaged, notes }: RebuildPlan): ReadonlyMap<string, string> {
  const names = new Map(Array.from(notes, ([guid, { name }]) => [guid, name]));
  const taken = new Set(names.values());
  for (const { guid, datasourceName } of [...datastores, ...unpackaged]) {
    if (names.has(guid)) continue;
    const id = DATASOURCE_ALIASES.get(datasourceName) ?? datasourceName;
    const kind = DATASOURCES.find((datasource) => datasource.id === id)?.name ?? datasourceName;
    let name = kind;
    for (let number = 2; taken.has(name); number += 1) name = `${kind} ${number}`;
    taken.add(name);
    names.set(guid, name);
  }
  return names;
}
