import { createContext } from "react";

/** Leads once more to the block that the window's address names already: the reader has gone on since. */
export const LeadAgainContext = createContext<(blockId: number) => void>(() => {});
