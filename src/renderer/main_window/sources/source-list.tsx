import { useDatastores } from "../queries/datastores.ts";
import { hrefTo } from "../routing/route.ts";

/** The datastores, as the sidebar lists them. */
export function SourceList() {
  const { data: datastores = [] } = useDatastores();
  return (
    <ul>
      {datastores.map(({ guid, name }) => (
        <li key={guid}>
          <a
            href={hrefTo(`/browse/${guid}`)}
            className="block truncate rounded-md px-2 py-1 hover:bg-sidebar-accent"
          >
            {name}
          </a>
        </li>
      ))}
    </ul>
  );
}
