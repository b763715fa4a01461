import { useQuery } from "@tanstack/react-query";
import { holdsVaultFiles } from "./folders.ts";

/** Whether imported files lie in a folder now, as a vault keeps them. */
export const useHoldsVaultFiles = (folder: string | null) =>
  useQuery({
    queryKey: ["folder-holds-vault", folder],
    queryFn: () => holdsVaultFiles(folder!),
    enabled: folder !== null,
    staleTime: 0,
  });
