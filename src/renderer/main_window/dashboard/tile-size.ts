/*
 * Sets the height of a grid row and the gap between tiles, both passed through `scaled`.
 */
import { scaled } from "../primitives/scaled.ts";

export const ROW_PX = scaled(44);
export const GAP_PX = scaled(16);
