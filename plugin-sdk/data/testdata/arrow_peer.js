// The other side of the tests of Arrow files.
//   arrow_peer.js write FOLDER   writes the files named below
//   arrow_peer.js show FILE...   prints all that the files hold
'use strict';
const fs = require('fs');
const path = require('path');
const arrow = require('apache-arrow');

const nanoseconds = new arrow.TimestampNanosecond();
const bytes = (text) => new TextEncoder().encode(text);
const samples = [
  ['int8', new arrow.Int8(), [-128, 127, 1]],
  ['int16', new arrow.Int16(), [-32768, 32767, 1]],
  ['int32', new arrow.Int32(), [-(2 ** 31), 2 ** 31 - 1, 1]],
  ['int64', new arrow.Int64(), [-(2n ** 63n), 2n ** 63n - 1n, 1n]],
  ['uint8', new arrow.Uint8(), [0, 255, 1]],
  ['uint16', new arrow.Uint16(), [0, 65535, 1]],
  ['uint32', new arrow.Uint32(), [0, 2 ** 32 - 1, 1]],
  ['uint64', new arrow.Uint64(), [0n, 2n ** 64n - 1n, 1n]],
  ['float32', new arrow.Float32(), [-1.5, Infinity, NaN]],
  ['float64', new arrow.Float64(), [-1.5, Infinity, NaN]],
  ['string', new arrow.Utf8(), ['<grüße> from further away', '', 'x']],
  ['bool', new arrow.Bool(), [true, false, true]],
  ['time.Time', nanoseconds, [1700000000123000000n, -1000000n, 0n]],
  ['json.RawMessage', new arrow.Binary(), ['{"a": "<"}', '[]', '1.0'].map(bytes)],
];
const fieldMetadata = {
  int8: { config: '{"unit":"a\\u0026b"}', labels: '{"a":"1","b":"\\u003c2\\u003e"}' },
  '*int8': { labels: '{}' },
  int16: { config: '{}' },
};

// Timestamps are given and shown as their counts, which the library would else take through a float.
function dataOf(type, cells) {
  if (!arrow.DataType.isTimestamp(type)) {
    return arrow.vectorFromArray(cells, type).data[0];
  }
  return arrow.vectorFromArray(cells, new arrow.Int64()).data[0].clone(type);
}

function cellOf(column, row) {
  if (!column.isValid(row)) {
    return 'null';
  }
  return String(arrow.DataType.isTimestamp(column.type) ? column.data[0].values[row] : column.get(row));
}

function field(name, type, nullable = false, metadata = {}) {
  return new arrow.Field(name, type, nullable, new Map(Object.entries(metadata)));
}

// Each batch is a list of columns.
function file(fields, batches, metadata = {}) {
  const schema = new arrow.Schema(fields, new Map(Object.entries(metadata)));
  const writer = new arrow.RecordBatchFileWriter();
  writer.reset(undefined, schema);
  for (const children of batches) {
    const columns = arrow.makeData({ type: new arrow.Struct(fields), length: children[0].length, children });
    writer.write(new arrow.RecordBatch(schema, columns));
  }
  return writer.finish().toUint8Array(true);
}

function everyType(batchSizes) {
  const columns = samples.flatMap(([name, type, values]) =>
    [name, '*' + name].map((name, nullable) => ({
      field: field(name, type, nullable === 1, { ...fieldMetadata[name], name }),
      cells: Array.from({ length: 10 }, (_, row) => (nullable && row % 7 === 1 ? null : values[row % 3])),
    })),
  );
  const batches = batchSizes.map((size) => columns.map(({ field, cells }) => dataOf(field.type, cells.splice(0, size))));
  const metadata = { meta: '{"executedQueryString":"a \\u003c b"}', name: 'every <type>', refId: 'A' };
  return file(columns.map((column) => column.field), batches, metadata);
}

function timeUnits() {
  const mislabelled = 1700000000000000007n;
  const columns = [
    [new arrow.TimestampSecond(), [1700000000n, 253402300799n, 253402300800n]],
    [new arrow.TimestampMillisecond('Europe/Berlin'), [1700000000001n, -62135596800000n, mislabelled]],
    [new arrow.TimestampMicrosecond(), [1700000000000001n, -1n, mislabelled]],
    [nanoseconds, [1700000000000000001n, -(2n ** 63n), 2n ** 63n - 1n]],
  ];
  const fields = columns.map(([type], index) => field('t'.repeat(index), type));
  return file(fields, [columns.map(([type, cells]) => dataOf(type, cells))]);
}

function write(folder) {
  const item = field('item', new arrow.Int32(), true);
  const refused = {
    NULL: new arrow.Null(),
    FLOAT16: new arrow.Float16(),
    FIXED_SIZE_BINARY: new arrow.FixedSizeBinary(4),
    DATE32: new arrow.DateDay(),
    DATE64: new arrow.DateMillisecond(),
    TIME32: new arrow.TimeSecond(),
    TIME64: new arrow.TimeNanosecond(),
    INTERVAL_MONTHS: new arrow.IntervalYearMonth(),
    INTERVAL_DAY_TIME: new arrow.IntervalDayTime(),
    INTERVAL_MONTH_DAY_NANO: new arrow.IntervalMonthDayNano(),
    DECIMAL128: new arrow.Decimal(2, 10, 128),
    DECIMAL256: new arrow.Decimal(2, 10, 256),
    LIST: new arrow.List(item),
    STRUCT: new arrow.Struct([item]),
    SPARSE_UNION: new arrow.SparseUnion([0], [item]),
    DENSE_UNION: new arrow.DenseUnion([0], [item]),
    DICTIONARY: new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32()),
    MAP: new arrow.Map_(field('entries', new arrow.Struct([field('key', new arrow.Utf8()), item]))),
    FIXED_SIZE_LIST: new arrow.FixedSizeList(2, item),
    DURATION: new arrow.DurationSecond(),
    LARGE_STRING: new arrow.LargeUtf8(),
    LARGE_BINARY: new arrow.LargeBinary(),
    LARGE_LIST: new arrow.LargeList(item),
    'number 24': new arrow.Utf8View(),
  };
  const int = new arrow.Int32();
  const files = {
    'one-batch': everyType([10]),
    'three-batches': everyType([3, 2, 5]),
    'no-batch': everyType([]),
    'no-field': file([], []),
    'time-units': timeUnits(),
    loose: file([field('own', int, false, { name: 'other', labels: 'null' })], [[dataOf(int, [7, null])]]),
    'bad-meta': file([], [], { meta: '' }),
    'bad-labels': file([field('a', int, false, { labels: '{"a":1}' })], []),
    'bad-config': file([field('a', int, false, { config: '{' })], []),
    EXTENSION: file([field('a', int, false, { 'ARROW:extension:name': 'own' })], []),
  };
  for (const [identifier, type] of Object.entries(refused)) {
    files[identifier] = file([field('a', type, true)], []);
  }
  for (const [name, content] of Object.entries(files)) {
    fs.writeFileSync(path.join(folder, name), content);
  }
}

function show(content) {
  const reader = arrow.RecordBatchReader.from(content).open();
  const schema = reader.schema;
  console.log(JSON.stringify([...schema.metadata]));
  for (const { name, type, nullable, metadata } of schema.fields) {
    console.log(name, String(type), nullable, JSON.stringify([...metadata]));
  }
  for (const batch of reader) {
    for (let index = 0; index < batch.numCols && batch.numRows > 0; index++) {
      const column = batch.getChildAt(index);
      console.log(column.nullCount, Array.from({ length: batch.numRows }, (_, row) => cellOf(column, row)).join('|'));
    }
  }
}

const [command, ...paths] = process.argv.slice(2);
if (command === 'write') {
  write(paths[0]);
} else {
  paths.forEach((name) => show(fs.readFileSync(name)));
}
