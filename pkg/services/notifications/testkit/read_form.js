// Reads a multipart form from standard input, whose type is the argument, and writes a line for each part.

const busboy = require("busboy");

const parts = [];
const form = busboy({ headers: { "content-type": process.argv[2] }, preservePath: true });
form.on("field", (name, value) => parts.push(`${name}: ${value}`));
form.on("file", (name, stream, { filename, mimeType }) => {
  const place = parts.push("") - 1;
  const chunks = [];
  stream.on("data", (chunk) => chunks.push(chunk));
  stream.on("end", () => {
    parts[place] = `${name || "file"}: ${filename} (${mimeType}) ${Buffer.concat(chunks)}`;
  });
});
form.on("close", () => console.log(parts.join("\n")));
process.stdin.pipe(form);
