import { hrefTo } from "../routing/route.ts";

interface NamedPlacesProps {
  /** What they are: "Projects". */
  readonly label: string;
  /** The screen on which they are. */
  readonly path: "/projects" | "/collections";
  readonly places: readonly { readonly _id: number; readonly name: string }[];
}

/** Names what something belongs to, with the way there. Nothing where it belongs to none. */
export const NamedPlaces = ({ label, path, places }: NamedPlacesProps) =>
  places.length > 0 && (
    <p className="break-words text-text-tertiary">
      {label}:{" "}
      {places.map(({ _id, name }, index) => (
        <span key={_id}>
          {index > 0 && ", "}
          <a
            href={hrefTo(`${path}/${_id}`)}
            className="rounded text-text-link underline-offset-2 hover:underline"
          >
            {name}
          </a>
        </span>
      ))}
    </p>
  );
