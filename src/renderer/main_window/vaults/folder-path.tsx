/** A path in one line. Where there is too little room, its end stays. */
export const FolderPath = ({ path }: { path: string }) => (
  <span dir="rtl" title={path} className="block min-w-0 truncate text-left">
    <bdi dir="ltr">{path}</bdi>
  </span>
);
