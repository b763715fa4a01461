import { createContext } from "react";
import { openAddress } from "./open-address.ts";

/** What happens to an address that somebody clicks on in the texts below. */
export const OpenAddressContext = createContext<(url: string) => void>(openAddress);
