import { createContext } from "react";

/** Whether the texts below are part of a link: no other one can lie in it. */
export const InLinkContext = createContext(false);
