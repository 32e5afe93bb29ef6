/** Sends a PDF as a download. Browsers never show it as a page of this site. */
export function pdfReply(
  content: Uint8Array | ReadableStream<Uint8Array>,
  name = "Document.pdf",
): Response {
  const plain = name.replace(/[^\x20-\x7e]+|["\\]/g, "-");
  const whole = encodeURIComponent(name.toWellFormed());
  return new Response(content instanceof ReadableStream ? content : Buffer.from(content), {
    headers: {
      "content-type": "application/pdf",
      "content-disposition": `attachment; filename="${plain}"; filename*=UTF-8''${whole}`,
      "cache-control": "no-store",
      "x-content-type-options": "nosniff",
    },
  });
}
