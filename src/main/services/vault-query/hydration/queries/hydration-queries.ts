import { hydrateContent } from "./hydrate-content.ts";
import { hydrateMeaning } from "./hydrate-meaning.ts";
import { hydrateProvenance } from "./hydrate-provenance.ts";
import { hydrateResources } from "./hydrate-resources.ts";

export const HYDRATION_QUERIES = { hydrateContent, hydrateProvenance, hydrateMeaning, hydrateResources };

export type HydrationQueryName = keyof typeof HYDRATION_QUERIES;
