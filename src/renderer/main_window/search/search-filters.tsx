/*
 * Renders the controls that narrow and arrange a search. The order is written to the address
 * through changeSearch, and useSearchParams brings it back, so nothing is held here. Grouping
 * takes another path: it is read from a store and changed for the vault.
 */
import { Layers } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Segments } from "../primitives/segments.tsx";
import { useVault } from "../queries/vault-context.ts";
import { changeGrouping, isGrouped } from "./grouping.ts";
import { changeSearch, useSearchParams } from "./search-route.ts";
import { SourceFilter } from "./source-filter.tsx";
import { TimeFilter } from "./time-filter.tsx";

/**
 * "Best match" is stored as no sort at all, so a missing or unknown sort shows as "best".
 */
const ORDERS = [
  { value: "best", label: "Best match" },
  { value: "newest", label: "Newest" },
] as const;

export function SearchFilters() {
  const { id: vaultId } = useVault();
  const params = useSearchParams();
  const groups = useStore(isGrouped);
  return (
    <>
      <SourceFilter params={params} />
      <TimeFilter params={params} />
      <IconButton
        icon={Layers}
        label="Group by entry"
        aria-pressed={groups}
        onClick={() => changeGrouping(vaultId, !groups)}
      />
      {!params.near && (
        <Segments
          label="Order"
          value={params.sort === "newest" ? "newest" : "best"}
          options={ORDERS}
          onChange={(order) => changeSearch(params, { sort: order === "newest" ? order : undefined })}
        />
      )}
    </>
  );
}
