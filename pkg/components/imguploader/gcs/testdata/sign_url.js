// Prints the URL that Google's own client signs, without any network.
// Arguments: key file, bucket, object, the start in Unix seconds, the lifetime in seconds.
const { Storage } = require('@google-cloud/storage');

const [keyFilename, bucket, name, start, lifetime] = process.argv.slice(2);
new Storage({ keyFilename })
  .bucket(bucket)
  .file(name)
  .getSignedUrl({
    version: 'v4',
    action: 'read',
    accessibleAt: start * 1000,
    expires: (Number(start) + Number(lifetime)) * 1000,
  })
  .then(([url]) => process.stdout.write(url));
