import { Segments } from "../primitives/segments.tsx";
import { changeSearch, useSearchParams } from "./search-route.ts";
import { SourceFilter } from "./source-filter.tsx";
import { TimeFilter } from "./time-filter.tsx";

const ORDERS = [
  { value: "best", label: "Best match" },
  { value: "newest", label: "Newest" },
] as const;

export function SearchFilters() {
  const params = useSearchParams();
  return (
    <>
      <SourceFilter params={params} />
      <TimeFilter params={params} />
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
