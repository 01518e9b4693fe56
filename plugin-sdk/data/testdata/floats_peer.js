// Reads frame JSON from standard input, as a browser would, and prints the bits of each number in its two columns: the
// first of 64-bit floats, the second of 32-bit ones.
'use strict';
const { values, entities } = JSON.parse(require('fs').readFileSync(0, 'utf8')).data;

(entities ?? []).forEach((rows, column) => {
  for (const [name, number] of Object.entries({ NaN, Inf: Infinity, NegInf: -Infinity })) {
    rows?.[name]?.forEach((row) => (values[column][row] = number));
  }
});
const wide = new BigUint64Array(Float64Array.from(values[0]).buffer);
const narrow = new Uint32Array(Float32Array.from(values[1]).buffer);
console.log(`[${wide.join(' ')}] [${narrow.join(' ')}]`);
