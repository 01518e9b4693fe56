// frame.js JSON  writes an Arrow file with one column of these numbers.
'use strict';
const arrow = require('apache-arrow');

const values = arrow.vectorFromArray(JSON.parse(process.argv[2]), new arrow.Float64());
const field = new arrow.Field('value', new arrow.Float64(), true, new Map([['labels', '{"made":"elsewhere"}']]));
const schema = new arrow.Schema([field], new Map([['name', 'numbers']]));
const batch = new arrow.RecordBatch(
  schema,
  arrow.makeData({ type: new arrow.Struct([field]), length: values.length, children: [values.data[0]] }),
);
process.stdout.write(arrow.tableToIPC(new arrow.Table(schema, [batch]), 'file'));
