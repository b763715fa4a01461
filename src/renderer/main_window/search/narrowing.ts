/*
 * Puts the sources and the time that narrow a search into one short line, looking up names among
 * the readable datastores.
 */
import { useReadableDatastores } from "../queries/datastores.ts";
import { readSources, type SearchParams } from "./search-route.ts";
import { describeTime } from "./time-filter.tsx";

/** Says how a search was narrowed: "Letters · Since 1 May 2024". */
export function useNarrowing(): (params: SearchParams) => string {
  const { data: datastores = [] } = useReadableDatastores();
  return (params) => {
    const sources = readSources(params);
    const [first] = datastores.filter(({ _id }) => sources.includes(_id));
    // A name is used only for a single source that is in the loaded list; otherwise the sources
    // are counted.
    const where = sources.length > 1 || !first ? `${sources.length} sources` : first.name;
    const when = params.from || params.to ? describeTime(params) : "";
    return [sources.length > 0 && where, when].filter(Boolean).join(" · ");
  };
}
