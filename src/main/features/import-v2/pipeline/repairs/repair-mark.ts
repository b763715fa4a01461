import type { PropertyChange } from "../../framework/property-change.ts";

/**
 * Stands behind the changes of a block whose file is still the same: only what Kestrune reads in it has changed. The equal
 * values say that the text itself stays as it is, so whoever undoes an event passes over it.
 */
export const READ_ANEW: PropertyChange = { property: "content", oldValue: null, newValue: null };

const MARK = JSON.stringify(READ_ANEW);

/** Whether nobody is to hear of what an event did to a block, by the JSON text of its changes. */
export const isRepair = (changes = ""): boolean => changes.includes(MARK);

/** The same for a row of `diff_result`. */
export const IS_REPAIR = `(instr(diff.changes, '${MARK}') > 0)`;

/** For a row that is told in other words than its own. */
export const REPAIR_ALONE = `iif(${IS_REPAIR}, '[${MARK}]', '[]')`;

export const ADD_MARK = `json_insert(changes, '$[#]', json('${MARK}'))`;
