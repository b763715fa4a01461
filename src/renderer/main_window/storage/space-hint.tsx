import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import { fetchStorageUse, HINT, sumSpare } from "./storage-use.ts";

/** Less isn't worth a word. */
const LEAST_HINTED_BYTES = 2e9;
/** Whoever has just opened the application has other things in mind, and so has the disk. */
const MEASURED_AFTER_MS = 3 * 60_000;

/** Says once in a while that much of what the vault takes could go. */
export function SpaceHint() {
  const { id: vaultId } = useVault();
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), MEASURED_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  const { data } = useQuery({
    queryKey: [HINT, vaultId],
    enabled: isSettled,
    staleTime: Number.POSITIVE_INFINITY,
    queryFn: async () => sumSpare((await fetchStorageUse(vaultId)).datastores).allBytes,
  });
  if (!data || data < LEAST_HINTED_BYTES) return null;
  return (
    <a href={hrefTo("/settings/data")} className="truncate rounded px-1.5 hover:text-text-primary">
      {formatBytes(data)} can be freed
    </a>
  );
}
