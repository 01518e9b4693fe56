// Reads a message from standard input and writes what is wrong with its card.

const { AdaptiveCard, SerializationContext, Version } = require("adaptivecards/dist/adaptivecards.js");

const message = JSON.parse(require("fs").readFileSync(0));
const context = new SerializationContext(new Version(1, 4));
new AdaptiveCard().parse(message.attachments[0].content, context);
for (let index = 0; index < context.eventCount; index++) {
  console.log(context.getEventAt(index).message);
}
