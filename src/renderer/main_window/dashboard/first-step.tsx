import { useQuery } from "@tanstack/react-query";
import { Plus } from "lucide-react";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import { ask } from "../bridge/ask.ts";
import { Button } from "../primitives/button.tsx";
import { goTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";

interface Importer {
  readonly id: string;
  readonly name: string;
}

/** What an empty vault shows in place of its tiles. */
export function FirstStep() {
  const { data: importers = [] } = useQuery({
    queryKey: ["importers"],
    queryFn: () => ask<Importer[]>(V2TestIpcChannel.GET_PLUGINS),
    staleTime: Number.POSITIVE_INFINITY,
  });
  return (
    <div className="mx-auto flex max-w-lg flex-col items-center py-10 text-center">
      <h2 className="text-xl font-semibold">Bring in your first records</h2>
      <p className="mt-2 text-base text-text-secondary">
        Kestrune copies them into this vault, on this computer, and makes them searchable. The originals stay
        as they are.
      </p>
      <Button kind="primary" size="large" icon={Plus} onClick={() => goTo("/imports/new")} className="mt-6">
        Import something
      </Button>
      {importers.length > 0 && (
        <section aria-labelledby="importers" className="mt-10">
          <h3 id="importers" className="text-xs text-text-tertiary">
            Kestrune can take in
          </h3>
          <ul className="mt-3 flex flex-wrap justify-center gap-x-6 gap-y-3">
            {importers.map(({ id, name }) => {
              const { icon: Icon } = kindOf(id);
              return (
                <li key={id} className="flex items-center gap-2">
                  <Icon aria-hidden className="size-4 text-text-tertiary" />
                  {name}
                </li>
              );
            })}
          </ul>
        </section>
      )}
    </div>
  );
}
