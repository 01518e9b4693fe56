/*
 * Turns the matches of a query into data frames. DoSearchQuery lets FindMatches do the search,
 * then fills one column per property, row by row, and wraps the columns into the first frame; each
 * facet becomes a further frame. What concerns the whole result, such as the total count and the
 * names of the locations, goes into the first frame's metadata through CustomMeta. The matches
 * point into the index, which must therefore stay alive throughout.
 */
#include "pkg/services/searchV2/searchimpl/result_frames.h"

#include <set>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/searchV2/searchimpl/matching.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::searchV2 {
namespace {

using data::RawMessage;

json::Value ValuesOf(const Hit& hit, Field field) {
  json::Value values = json::Value::Array();
  // A document's keywords of all fields come in one list, so the wanted ones are picked out.
  // Without any, the result is an empty array, not null.
  for (const uint32_t keyword : hit.Segment->Keywords(hit.Document)) {
    if (hit.Segment->KeywordField(keyword) == field) {
      values.Append(hit.Segment->KeywordValue(keyword));
    }
  }
  return values;
}

RawMessage ToJSON(const json::Value& value) {
  return RawMessage(MUST(json::Marshal(value)));
}

json::Value Explanation(double score, const std::vector<ScorePart>& parts) {
  json::Value children = json::Value::Array();
  for (const ScorePart& part : parts) {
    children.Append(json::Value::Object({{"value", part.Value}, {"message", part.Reason}}));
  }
  return json::Value::Object({{"value", score}, {"message", "sum of:"}, {"children", children}});
}

/// The names, kinds and links of the folders and dashboards in which the hits are, by their uids.
json::Value LocationInfo(const OrgIndex& index, const std::vector<Hit>& page) {
  std::set<std::string_view> uids;
  for (const Hit& hit : page) {
    // The location of a panel is a path such as "shop/sales", which gives two uids. The set keeps
    // each only once, however many hits share it.
    for (const std::string_view uid : text::SplitViews(hit.Segment->FirstValue(hit.Document, Field::Location), "/")) {
      uids.insert(uid);
    }
  }
  json::Value locations = json::Value::Object();
  for (const std::string_view uid : uids) {
    // A folder that is not in the index is left out without an error, so a reader cannot count on
    // an entry for every uid.
    if (const std::optional<OrgIndex::Place> place = index.Find(uid)) {
      const Segment& segment = *place->Segment;
      // The first document of an entity describes the folder or dashboard itself, not one of its
      // panels.
      const uint32_t document = segment.FirstDocument(place->Entity);
      locations.Set(uid, json::Value::Object({{"name", segment.Name(segment.NameNumber(document))},
                                              {"kind", segment.FirstValue(document, Field::Kind)},
                                              {"url", segment.URL(place->Entity, document)}}));
    }
  }
  return locations;
}

json::Value CustomMeta(const OrgIndex& index, const Matches& matches, const DashboardQuery& query) {
  json::Value custom = json::Value::Object({{"count", matches.Count}});
  // The key is missing, not zero, when there is no score to tell of.
  if (query.Explain && matches.MaxScore != 0) {
    custom.Set("max_score", matches.MaxScore);
  }
  if (!query.SkipLocation) {
    if (json::Value locations = LocationInfo(index, matches.Page); locations.Size() > 0) {
      custom.Set("locationInfo", std::move(locations));
    }
  }
  // "-name_sort" is reported as "name_sort", so the direction is lost here.
  if (const std::string_view sort = text::TrimPrefix(query.Sort, "-"); !sort.empty()) {
    custom.Set("sortBy", sort);
  }
  return custom;
}

// Both columns grow together, one row for each value. A facet without values still gives a frame,
// with no rows.
data::FramePtr ToFrame(const Facet& facet) {
  const auto values = data::NewField<std::string>(facet.Field);
  const auto counts = data::NewField<uint64_t>("Count");
  for (const FacetValue& value : facet.Values) {
    values->Push(value.Value);
    counts->Push(value.Count);
  }
  return data::NewFrame("Facet: " + facet.Field, {values, counts});
}

}  // namespace

data::Frames DoSearchQuery(const OrgIndex& index, const ResourceFilter& filter, const DashboardQuery& query,
                           std::string_view appSubURL) {
  const auto kinds = data::NewField<std::string>("kind");
  const auto uids = data::NewField<std::string>("uid");
  const auto names = data::NewField<std::string>("name");
  const auto panelTypes = data::NewField<std::string>("panel_type");
  const auto urls = data::NewField<std::string>("url");
  const auto tags = data::NewField<data::Optional<RawMessage>>("tags");
  const auto sources = data::NewField<RawMessage>("ds_uid");
  const auto locations = data::NewField<std::string>("location");
  const auto scores = data::NewField<double>("score");
  const auto explanations = data::NewField<data::Optional<RawMessage>>("explain");
  urls->SetConfig({.Links = {{.Title = "link", .URL = "${__value.text}"}}});

  const Matches matches = FindMatches(index, filter, query);
  // Each column must get exactly one entry per row, even if it is null or empty, or the rows would
  // no longer line up.
  for (size_t row = 0; row < matches.Page.size(); ++row) {
    const Hit& hit = matches.Page[row];
    const Segment& segment = *hit.Segment;
    kinds->Push(std::string(segment.FirstValue(hit.Document, Field::Kind)));
    uids->Push(segment.ID(hit.Entity, hit.Document));
    names->Push(std::string(segment.Name(segment.NameNumber(hit.Document))));
    panelTypes->Push(std::string(segment.FirstValue(hit.Document, Field::PanelType)));
    urls->Push(text::Concat(appSubURL, segment.URL(hit.Entity, hit.Document)));
    locations->Push(std::string(segment.FirstValue(hit.Document, Field::Location)));
    sources->Push(ToJSON(ValuesOf(hit, Field::DsUID)));
    // Having no tags is written as null, unlike having no sources, which is an empty array.
    if (const json::Value own = ValuesOf(hit, Field::Tag); own.Size() > 0) {
      tags->Push(ToJSON(own));
    } else {
      tags->PushNull();
    }
    if (query.Explain) {
      // Where nothing was looked for, the score only keeps the order.
      const auto place = static_cast<double>(std::max<int64_t>(query.From, 0)) + static_cast<double>(row);
      // With From at 20, the fourth row gets 20 + 3 = 23; a negative From counts as 0. The
      // explanation still shows the hit's own score.
      scores->Push(IsMatchAll(query) ? place : hit.Score);
      explanations->Push(ToJSON(Explanation(hit.Score, matches.Explanations[row])));
    }
  }

  const data::FramePtr results =
      data::NewFrame("Query results", {kinds, uids, names, panelTypes, urls, tags, sources, locations});
  // The two columns are filled only when an explanation is asked for, so otherwise they must stay
  // out: they would be shorter than the rest. They come last, which leaves the places of the other
  // columns unchanged.
  if (query.Explain) {
    results->Fields.push_back(scores);
    results->Fields.push_back(explanations);
  }
  results->SetMeta({.Type = data::FrameType("search-results"), .Custom = CustomMeta(index, matches, query)});
  data::Frames frames = {results};
  // The results stay in front, and the facets follow in the order in which the matches list them.
  for (const Facet& facet : matches.Facets) {
    frames.push_back(ToFrame(facet));
  }
  return frames;
}

}  // namespace lumeris::searchV2
