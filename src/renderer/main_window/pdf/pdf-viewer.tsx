export default function PdfViewer({ address }: { address: string }) {
  return <div>{address}</div>;
}
