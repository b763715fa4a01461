import { Store } from "../bridge/store.ts";

/** The project that somebody has just made, until they leave it: they begin by writing in it. */
export const newProjectId = new Store<number | undefined>(undefined);
