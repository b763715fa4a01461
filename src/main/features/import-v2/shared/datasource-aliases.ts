import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";

/** The names of the data sources that each plugin reads, its own id first. */
export const PLUGIN_DATASOURCE_NAMES: ReadonlyMap<string, readonly string[]> = new Map(
  DATASOURCES.map(({ id, aliases }) => [id, [id, ...aliases]]),
);

/** From every name of a data source to the id of the plugin that reads it. */
export const DATASOURCE_ALIASES: ReadonlyMap<string, string> = new Map(
  [...PLUGIN_DATASOURCE_NAMES].flatMap(([plugin, names]) => names.map((name) => [name, plugin] as const)),
);
