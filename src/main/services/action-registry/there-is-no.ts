import { ImpossibleCallError } from "./impossible-call-error.ts";

/**
 * Refuses an id that names nothing for the caller: `throw thereIsNo("project", 7)`, before anybody is asked. What is hidden
 * from the caller and what doesn't exist are refused in the same words, or the difference would tell.
 */
export function thereIsNo(thing: string, id: string | number): ImpossibleCallError {
  return new ImpossibleCallError(`There is no ${thing} ${id} here.`);
}

/** The same for all datastores that a question is about. */
export const thereIsNoDatastore = (ids: readonly number[]): ImpossibleCallError =>
  thereIsNo("datastore", ids.join(" or "));
