import { Screen } from "../primitives/screen.tsx";
import { SearchFilters } from "./search-filters.tsx";
import { SearchPanes } from "./search-panes.tsx";

/** Finds sentences in everything that the vault holds. */
export default function SearchScreen() {
  return (
    <Screen title="Search" width="full" actions={<SearchFilters />}>
      <SearchPanes />
    </Screen>
  );
}
